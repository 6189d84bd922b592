/*
 * Turns a failing browser's complaint into an error with a sentence for the person, testing for an
 * unreachable display before the known complaints.
 */
import { NoBrowser, NoScreen } from './cannot-start'

/** What a browser says when it can't start, and what helps. The rest of its complaints is about other things. */
const KNOWN: [complaint: RegExp, sentence: string][] = [
  [
    /No usable sandbox/,
    'The browser needs a sandbox for the pages that it shows: install the package chromium-sandbox.',
  ],
  [/requires the \S+ snap/, 'The browser is not installed yet: run sudo snap install chromium.'],
  [
    /Failed to create a ProcessSingleton/,
    'The browser may not write to its folder, such as one from a snap. Install another, or name it in ORVANE_BROWSER by its path in /snap/bin.',
  ],
]
const NO_SCREEN = /Missing X server|cannot open display|connect to (Wayland) display/i

export function browserFailure(program: string, complaint: string): NoBrowser {
  const noScreen = NO_SCREEN.exec(complaint)
  if (noScreen) {
    // Only the Wayland pattern captures a group: "cannot open display" leaves it undefined and so
    // names DISPLAY.
    const name = noScreen[1] ? 'WAYLAND_DISPLAY' : 'DISPLAY'
    return new NoScreen(`The display that ${name} names can't be reached.`)
  }
  const known = KNOWN.find(([pattern]) => pattern.test(complaint))
  // An unknown complaint is passed on after the program's name; the outer trim drops the space
  // that an empty one leaves.
  return new NoBrowser(known?.[1] ?? `The browser ${program} doesn't start. ${complaint.trim()}`.trim())
}
