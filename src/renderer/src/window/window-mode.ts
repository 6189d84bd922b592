/** The grid window shows the same page for a few chosen sessions. */
export const isMainAppWindow = new URLSearchParams(location.search).get('mode') !== 'fullscreen'
