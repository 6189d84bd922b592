/** What decides where the lines of a field end. */
const MEASURES = [
  'font',
  'letter-spacing',
  'line-height',
  'padding',
  'overflow-wrap',
  'word-break',
  'tab-size',
]

/** Brings the line that is written into sight, which browsers do only as somebody types. */
export function showCaret(field: HTMLTextAreaElement): void {
  if (field.scrollHeight <= field.clientHeight) return
  const style = getComputedStyle(field)
  const copy = document.createElement('div')
  for (const name of MEASURES) copy.style.setProperty(name, style.getPropertyValue(name))
  copy.style.cssText += `position: fixed; visibility: hidden; box-sizing: border-box; white-space: pre-wrap; width: ${field.clientWidth}px`
  // An empty last line has its height, too.
  copy.textContent = `${field.value.slice(0, field.selectionEnd)}\u200b`
  document.body.append(copy)
  const end = copy.offsetHeight
  copy.remove()
  const line = Number.parseFloat(style.lineHeight) || 1.5 * Number.parseFloat(style.fontSize)
  const top = end - Number.parseFloat(style.paddingBottom) - line
  if (top < field.scrollTop) field.scrollTop = top
  else if (top + line > field.scrollTop + field.clientHeight) field.scrollTop = end - field.clientHeight
}
