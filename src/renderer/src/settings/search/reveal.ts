const LIT_MS = 1600
const TRIES = 20
const TRY_MS = 50

/** Shows a row as soon as its page has drawn it, and soon gives up on one that isn't there. Answers what ends that. */
export function revealSoon(page: HTMLElement, title: string): () => void {
  let tries = 0
  let timer = setTimeout(function attempt() {
    tries++
    if (!revealSetting(page, title) && tries < TRIES) timer = setTimeout(attempt, TRY_MS)
  })
  return () => clearTimeout(timer)
}

let darken = () => {}

/** Scrolls to the row or heading that says exactly this, gives it the keyboard and lights it for a moment. */
function revealSetting(page: HTMLElement, title: string): boolean {
  const texts = [...page.querySelectorAll<HTMLElement>('h3, h4, p, label, span')]
  const text = texts.find(({ textContent }) => textContent?.trim() === title)
  if (!text) return false
  const row = text.closest<HTMLElement>('[data-setting], h3, h4') ?? text
  darken()
  row.scrollIntoView({ block: 'center' })
  const control = row.querySelector<HTMLElement>('input, select, textarea, button')
  control?.focus({ preventScroll: true })
  // What is typed now takes the place of what stands there.
  if (control instanceof HTMLInputElement) control.select()
  row.dataset.settingsFound = 'true'
  row.classList.add('settings-found')
  const timer = setTimeout(() => darken(), LIT_MS)
  darken = () => {
    clearTimeout(timer)
    delete row.dataset.settingsFound
    row.classList.remove('settings-found')
  }
  return true
}
