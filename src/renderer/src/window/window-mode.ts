const query = new URLSearchParams(location.search)

/** The grid window shows the same page for a few chosen sessions. */
export const isMainAppWindow = query.get('mode') !== 'fullscreen'

/** The sessions that the grid window was opened for. */
export const openedFor = (query.get('sessions') ?? '').split(',').filter(Boolean)

/** The one of them that the person was in. */
export const keyboardAtFirst = query.get('keyboard')
