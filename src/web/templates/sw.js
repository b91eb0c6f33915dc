const CACHE='zarnstorage-v{{ VERSION }}';
// Static files come from a cache named after the version; pages and data always from the server.
const ASSETS = [
  '/static/logo_icon.png',
  '/static/favicon.png',
  '/static/icon-192.png',
  '/static/icon-512.png',
  '/static/fonts/Poppins-Regular.ttf',
  '/static/fonts/Poppins-Medium.ttf',
  '/static/fonts/Poppins-SemiBold.ttf',
  '/static/fonts/Poppins-Bold.ttf',
];

self.addEventListener('install', (event) => {
  self.skipWaiting();
  event.waitUntil(caches.open(CACHE).then((cache) => cache.addAll(ASSETS)));
});

self.addEventListener('activate', (event) => {
  event.waitUntil((async () => {
    const names = await caches.keys();
    await Promise.all(names.filter((name) => name !== CACHE).map((name) => caches.delete(name)));
    await self.clients.claim();
  })());
});

self.addEventListener('message', (event) => {
  if (event.data && event.data.type === 'SKIP_WAITING') self.skipWaiting();
});

async function cacheFirst(request) {
  const stored = await caches.match(request);
  if (stored) return stored;
  const response = await fetch(request);
  // Only whole, good answers: an error stored here would be served until the next version.
  if (response.status === 200) {
    const copy = response.clone();
    caches.open(CACHE).then((cache) => cache.put(request, copy)).catch(() => {});
  }
  return response;
}

async function networkFirst(request) {
  try {
    return await fetch(request);
  } catch (error) {
    const stored = await caches.match(request);
    if (stored) return stored;
    throw error;
  }
}

self.addEventListener('fetch', (event) => {
  const request = event.request;
  if (request.method !== 'GET') return;
  const url = new URL(request.url);
  const isStatic = url.origin === self.location.origin && url.pathname.startsWith('/static/');
  event.respondWith(isStatic ? cacheFirst(request) : networkFirst(request));
});
