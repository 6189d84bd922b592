export const isMac = /mac/i.test(globalThis.navigator?.platform ?? '')

/** What the system's file manager is called in menus, tooltips and settings. */
export const fileManagerWords = (mac = isMac) =>
  mac
    ? {
        reveal: 'Reveal in Finder',
        hint: 'Open in Finder',
        description: 'Show the selected path in Finder, or the session folder',
      }
    : {
        reveal: 'Show in File Manager',
        hint: 'Open in the file manager',
        description: 'Show the selected path in the file manager, or the session folder',
      }

/** What a sentence calls the machine that Orvane runs on. To a phone, that machine says it in the page. */
export const computerWord =
  globalThis.document?.documentElement.dataset['computer'] ?? (isMac ? 'Mac' : 'computer')
