/** Makes an element with properties and what is in it. */
export function element<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  properties: Partial<HTMLElementTagNameMap[Name]> = {},
  ...content: (Node | string)[]
): HTMLElementTagNameMap[Name] {
  const made = Object.assign(document.createElement(name), properties)
  made.append(...content)
  return made
}

export function button(label: string, action: () => void, className = ''): HTMLButtonElement {
  const made = element('button', { type: 'button', className: `button ${className}` }, label)
  made.addEventListener('click', action)
  return made
}

/** A button with a picture; the words show under the pointer. */
export function iconButton(label: string, icon: string, action: () => void): HTMLButtonElement {
  const made = element('button', {
    type: 'button',
    className: `icon-button ${icon}`,
    title: label,
    ariaLabel: label,
  })
  made.addEventListener('click', action)
  return made
}

/** A form that hears Enter from each of its fields and lists; the browser asks for a button that submits it. */
export function formFor(enter: () => void, className = ''): HTMLFormElement {
  const form = element('form', { className }, element('button', { type: 'submit', hidden: true }))
  form.addEventListener('submit', event => {
    event.preventDefault()
    enter()
  })
  return form
}
