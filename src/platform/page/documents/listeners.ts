/**
 * Listeners on the window that outlast a page which writes itself anew, as pages do that carry themselves packed: that takes all
 * listeners off its window and document.
 */
const additions: (() => void)[] = []
// The page may replace the browser's functions later, but must neither keep us from listening nor get hold of what is kept here.
const { apply } = Reflect
const { addEventListener } = window

export function listen<Type extends keyof WindowEventMap>(
  type: Type,
  heard: (event: WindowEventMap[Type]) => void,
  options?: AddEventListenerOptions,
): void {
  const add = () => apply(addEventListener, window, [type, heard, options])
  additions.push(add)
  add()
}

/** Those that are still there keep their places. */
export function listenAgain(): void {
  // Without the iterator, which the page may replace, too.
  for (let index = 0; index < additions.length; index++) additions[index]!()
}

/**
 * For scripts in the page's own world: brings their listeners back before anything runs that the page writes, and calls
 * `renewed` before that.
 */
export function outlastRewriting(renewed: () => void = () => {}): void {
  const page = Document.prototype
  const { open, write, writeln } = page
  const documentElement = Object.getOwnPropertyDescriptor(page, 'documentElement')!.get!
  const renew = () => {
    renewed()
    listenAgain()
  }
  page.open = function (this: Document, ...rest: unknown[]) {
    const opened = apply(open, this, rest)
    if (this === document) renew()
    return opened
  }
  const writing = (original: typeof write) =>
    function (this: Document, ...texts: unknown[]) {
      const root = apply(documentElement, this, [])
      // What begins a new page does so with nothing, too.
      if (root) apply(write, this, [''])
      if (this === document && root !== apply(documentElement, this, [])) renew()
      apply(original, this, texts)
    }
  page.write = writing(write)
  page.writeln = writing(writeln)
}
