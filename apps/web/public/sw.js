// @ts-nocheck: the types of the page know no service worker.
// Makes the site installable. It stores nothing: pages come from the network as they would without it, and everything
// else passes it by.
addEventListener('install', () => skipWaiting())
addEventListener('activate', (event) => event.waitUntil(clients.claim()))
addEventListener('fetch', (event) => {
  if (event.request.mode === 'navigate') event.respondWith(fetch(event.request))
})
