/**
 * What our script in the page's own world tells the one beside it. The page can say the same: nothing may follow from it that
 * the page couldn't do anyway.
 */
type Word =
  /** The page writes itself anew, and took all listeners off. */
  | 'orvane:rewritten'
  /** The page has a use for the key that was pressed just now. */
  | 'orvane:key-used'
  /** The page has asked the browser for more than that can follow. */
  | 'orvane:flood'
  /** A "/" or "~" is about to be typed in a dialog. */
  | 'orvane:path-key'

/** Of both worlds. It keeps its listeners when the page writes itself anew. */
const place = performance
// The page may replace them later.
const NewEvent = Event
const dispatch = place.dispatchEvent.bind(place)

export const tellOtherWorld = (word: Word) => dispatch(new NewEvent(word))
export const hearOtherWorld = (word: Word, heard: () => void) => place.addEventListener(word, heard)
