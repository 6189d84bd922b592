/**
 * The application's pages and its custom schemes stand under names that no server has, so that they get a
 * stable, secure origin each; the browser asks us for every file below them.
 */
export const APP_ORIGIN = 'https://app.orvane.internal'

/** Until its page has a title, a window bears this name, and window managers know it by this one for good. */
export const WINDOW_NAME = 'orvane.localhost'

/** What a new window asks for first. We let it wait until our scripts are in place and then lead it to its page. */
export const NEW_WINDOW_ORIGIN = `https://${WINDOW_NAME}`

/** Where the window that a browser comes up with waits for its page, at a port of this machine: see `FirstWindow`. */
export const FIRST_WINDOW_ORIGIN = `http://${WINDOW_NAME}`

/** Patterns of all addresses that we answer. */
export const OWN_ADDRESSES = [
  `${APP_ORIGIN}/*`,
  'https://*.orvane-doc.internal/*',
  'https://*.orvane-plugin.internal/*',
]

/**
 * "orvane-doc://token/a.html" as the browser gets to see it. Works on any text that holds such addresses, as
 * the headers of an answer do.
 */
export const toBrowserAddress = (text: string): string =>
  text.replace(/(orvane-[a-z]+):\/\/([\w-]+)/g, 'https://$2.$1.internal')

/** The way back: the address as the rest of the application knows it. */
export const fromBrowserAddress = (address: string): string =>
  address.replace(/^https:\/\/([\w-]+)\.(orvane-[a-z]+)\.internal(?=\/|$)/, '$2://$1')

/** "orvane-doc", "https", …: without the colon. */
export const schemeOf = (address: string): string =>
  /^([a-z][a-z\d+.-]*):/i.exec(address)?.[1]?.toLowerCase() ?? ''
