/*
 * Draws a menu view as one flat list of options, in which headings and rules are disabled rows.
 * Moving the pointer selects the row under it, and a click or the form's own call then tells the
 * id of whichever row is selected.
 */
import type { DialogAction, MenuView } from '../../dialog-views'
import { element, formFor } from './elements'

/** The browser's own list brings the keys: arrows, letters and Enter. */
export function drawMenu(view: MenuView, tell: (action: DialogAction) => void): Node {
  const list = element('select', { ariaLabel: 'Menu' })
  for (const { label, items } of view.sections) {
    list.append(element('option', { className: 'menu-heading', disabled: true }, label))
    for (const { id, label, shortcut, enabled } of items) {
      const item =
        id === null
          ? element('option', { className: 'menu-rule', disabled: true })
          : element('option', { className: 'menu-item', value: id, disabled: !enabled }, label)
      item.dataset.keys = shortcut
      list.append(item)
    }
  }
  list.size = list.length
  // Nothing is selected at first, so `list.value` is empty and `click` tells nothing until the
  // person chooses an item.
  list.selectedIndex = -1
  list.toggleAttribute('autofocus', true)

  const click = () => list.value && tell({ do: 'click', item: list.value })
  list.addEventListener('pointermove', ({ target }) => {
    if (target instanceof HTMLOptionElement && !target.disabled) target.selected = true
  })
  list.addEventListener('click', ({ target }) => {
    if (target instanceof HTMLOptionElement && !target.disabled) click()
  })
  const form = formFor(click)
  form.append(list)
  return form
}
