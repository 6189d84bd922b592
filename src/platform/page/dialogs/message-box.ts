import type { DialogAction, MessageView } from '../../dialog-views'
import { button, element } from './elements'

export function drawMessageBox(view: MessageView, tell: (action: DialogAction) => void): Node {
  const heading = element('div', { className: 'dialog-heading' })
  heading.append(element('h1', { className: 'dialog-title' }, view.title || view.message))
  const picture = view.icon ?? view.logo
  if (picture) heading.append(element('img', { src: picture, alt: '', className: view.icon ? '' : 'logo' }))
  const box = element('div', { className: 'box' }, heading)
  if (view.title) {
    const message = element('p', { className: 'dialog-text' }, view.message)
    // What explains it further is quieter.
    message.classList.toggle('strong', view.detail !== '')
    box.append(message)
  }
  if (view.detail) box.append(element('p', { className: 'dialog-text' }, view.detail))
  box.append(drawButtons(view, id => tell({ do: 'press', button: id })))
  return box
}

/** The main button stands at the right, Cancel left of it, and what else there is at the other side. */
function drawButtons(
  { buttons, mainId, cancelId, losesSomething }: MessageView,
  press: (id: number) => void,
): Node {
  const startId = losesSomething ? cancelId : mainId
  const draw = (id: number, look = '') => {
    const made = button(buttons[id]!, () => press(id), look)
    made.toggleAttribute('autofocus', id === startId)
    return made
  }
  const others = [...buttons.keys()].filter(id => id !== mainId && id !== cancelId)
  const row = element(
    'div',
    { className: 'dialog-buttons' },
    ...others.map(id => draw(id, losesSomething ? 'loses' : '')),
    element('span', { className: 'space' }),
    ...(cancelId === mainId ? [] : [draw(cancelId)]),
    draw(mainId, losesSomething ? 'danger' : 'primary'),
  )
  // The second click of a double click, and a key that is held, were meant for what opened this.
  const dropWhen = (isStray: boolean, event: Event) => {
    if (!isStray) return
    event.preventDefault()
    event.stopPropagation()
  }
  row.addEventListener('click', event => dropWhen(event.detail > 1, event), true)
  row.addEventListener('keydown', event => dropWhen(event.repeat && event.key !== 'Tab', event), true)
  return row
}
