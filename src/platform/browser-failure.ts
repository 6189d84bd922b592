import { NoBrowser } from './cannot-start'

/** What a browser says when it can't start, and what helps. The rest of its complaints is about other things. */
const KNOWN: [complaint: RegExp, sentence: string][] = [
  [
    /No usable sandbox/,
    'The browser needs a sandbox for the pages that it shows: please install the package chromium-sandbox.',
  ],
  [/Missing X server|cannot open display/i, "The display that DISPLAY names can't be reached."],
]

export function browserFailure(program: string, complaint: string): NoBrowser {
  const known = KNOWN.find(([pattern]) => pattern.test(complaint))
  return new NoBrowser(known?.[1] ?? `The browser ${program} doesn't start. ${complaint.trim()}`.trim())
}
