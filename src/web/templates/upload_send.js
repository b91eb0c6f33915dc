// How a file goes out: with patience for a slow line, again while the server is away, and once more after
// a break. What went wrong all the same is said in the row, and nothing goes missing without a word.
const STALL_MS = 60000, RESP_MS = 120000, BYTES_PER_MS = 20000, WATCH_MS = 5000;
const PAUSES_MS = [1000, 2000, 4000, 8000, 15000, 15000, 15000, 15000];  // before each new try

// A file that has gone looks empty to Chromium, which then reads a part of it without an error.
const isReadable = (file) => (file.size ? file.slice(0, 1) : file).arrayBuffer().then(() => true, () => false);

// What an answer says; nothing for one that isn't the panel's.
const wordsOf = (answer) => {
  try {
    return JSON.parse(answer) ?? {};
  } catch {
    return {};
  }
};

// One try. The status is 0 when no answer came.
const sendOnce = (item, url, headers) => new Promise((done) => {
  const { file, row } = item, request = new XMLHttpRequest(), body = new FormData();
  const patience = Math.max(RESP_MS, file.size / BYTES_PER_MS);
  let moved = Date.now(), sent = 0, answerDue = false, stalled = false;
  // The reply may take minutes after a very large file; silence on the way doesn't.
  const watch = setInterval(() => {
    stalled = Date.now() - moved > (answerDue ? patience : STALL_MS);
    if (stalled) request.abort();
  }, WATCH_MS);
  item.stop = () => request.abort();

  request.upload.onprogress = ({ loaded, total, lengthComputable }) => {
    if (loaded > sent) moved = Date.now();
    sent = loaded;
    if (lengthComputable) showShare(row, Math.round((loaded / total) * 100));
  };
  request.upload.onload = () => {
    answerDue = true;
    moved = Date.now();
    showShare(row, 100);
  };
  request.onloadend = () => {
    clearInterval(watch);
    const { status } = request, words = wordsOf(request.responseText);
    // Others on the way answer too, with a 200 and a page of theirs.
    done({ status, stalled, stored: Boolean(words.ok), words,
           signedOut: Boolean(status && request.getResponseHeader("X-Signed-Out")) });
  };
  request.open("POST", url);
  request.setRequestHeader("Accept", "application/json");  // errors too
  for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value);
  body.append("file", file);
  request.send(body);
});

// Sends the file of `item`, { file, row }, until its fate is known: whether it is `stored`, and the
// answer's `words`. Whoever no longer wants it sets `item.over` and calls `item.stop`. `page` is any address
// that tells whether the server can be reached again.
const sendFile = async (item, { url, page, headers = {} }) => {
  const unreadable = { words: { error: {{ t("upload_unreadable")|tojson }} } };
  if (!item.file) return unreadable;
  const wait = (ms) => new Promise((go) => {
    item.stop = go;
    setTimeout(go, ms);
  });
  const isBack = () => fetch(page, { method: "HEAD", signal: AbortSignal.timeout(10000) }).then(() => true, () => false);
  const pauses = [...PAUSES_MS];
  let breaks = 0;
  for (;;) {
    const outcome = await sendOnce(item, url, headers);
    if (item.over || outcome.stored) return outcome;
    showShare(item.row, 0, "…");
    if (outcome.status === 502 || outcome.status === 503) {  // restarting, or busy
      if (!pauses.length) return { words: { error: {{ t("err_503_m")|tojson }}, ...outcome.words } };
      await wait(pauses.shift());
    } else if (outcome.status && outcome.status !== 408) {  // the server heard nothing for long: a break, too
      return outcome;
    } else {
      if (!(await isReadable(item.file))) return unreadable;
      if (breaks++) return outcome.stalled ? { sign: "⏱", words: { error: {{ t("upload_stalled")|tojson }} } } : { words: {} };
      // Without a connection, all that wait would fail at once.
      while (!item.over && !(await isBack())) await wait(2000);
    }
    if (item.over) return outcome;
  }
};
