import { Check, CircleAlert, Info, Waypoints, X } from 'lucide-react'
import { type ComponentProps, type MouseEvent, type ReactNode, useEffect, useRef } from 'react'
import { create } from 'zustand'
import { Button, IconButton } from '../button'
import { classes } from '../classes'
import { returnKeyboard } from '../layers/keyboard'
import { FAILURE_SHOWN_MS } from '../use-moment'
import { Announcer, announce } from './announcer'
import styles from './toast.module.css'

const ICONS = { done: Check, failed: CircleAlert, info: Info, related: Waypoints }

interface ToastProps extends ComponentProps<'div'> {
  tone: keyof typeof ICONS
  /** What a notice is about, word for word: a path, an id. Cut when it doesn't fit. */
  value?: string
  /** Its button. */
  end?: ReactNode
}

/** How a notice looks, wherever it stands. */
export function Toast({ tone, value, end, className, children, ...props }: ToastProps) {
  const Icon = ICONS[tone]
  const notice = useRef<HTMLDivElement>(null)
  const said = useRef('')
  const holder = useRef<Element>(null)
  useEffect(() => {
    // As it is drawn: its parts stand apart.
    // biome-ignore lint/performance/useDomNodeTextContent: see above
    const text = notice.current!.innerText
    if (text !== said.current) announce(text)
    said.current = text
  })
  /** Words that were selected, to copy them, would be let go of. */
  const leaveKeyboard = ({ target }: MouseEvent) => {
    const isText = target instanceof Element && !target.closest('button')
    if (isText && getSelection()?.isCollapsed !== false) returnKeyboard(holder.current)
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only keeps the keyboard where it was
    // biome-ignore lint/a11y/useKeyWithClickEvents: the same
    <div
      ref={notice}
      className={classes(styles.toast, className)}
      data-notice
      onMouseDown={() => {
        holder.current = document.activeElement
      }}
      onClick={leaveKeyboard}
      {...props}
    >
      <Icon size={16} className={styles[tone]} />
      <div className={value === undefined ? styles.text : styles.words}>{children}</div>
      {value !== undefined && <code className={`truncate ${styles.value}`}>{value}</code>}
      {end}
    </div>
  )
}

interface Notice {
  tone: keyof typeof ICONS
  text: string
  /** What helps, in a verb and a thing: "Choose Editor". */
  action?: { label: string; onPress(): void }
}

const SHOW_MS = 2000
const SHOW_WITH_BUTTON_MS = 10_000

const useNotices = create<{ notices: readonly (Notice & { id: number })[] }>(() => ({ notices: [] }))
let lastId = 0

/** Says something in the window for a moment: two seconds, or ten with a button or about a failure. */
export function showToast(notice: Notice): void {
  const id = ++lastId
  // The same words again start their time anew.
  useNotices.setState(({ notices }) => ({
    notices: [...notices.filter(({ text }) => text !== notice.text), { ...notice, id }],
  }))
  const shownMs = notice.tone === 'failed' ? FAILURE_SHOWN_MS : notice.action ? SHOW_WITH_BUTTON_MS : SHOW_MS
  setTimeout(dismiss, shownMs, id)
}

function dismiss(id: number): void {
  useNotices.setState(({ notices }) => ({ notices: notices.filter(notice => notice.id !== id) }))
}

/** Where notices appear and are read out, the newest below. Children are notices that are kept elsewhere. */
export function Toasts({ children }: { children?: ReactNode }) {
  const notices = useNotices(state => state.notices)
  return (
    <>
      <Announcer />
      <div className={styles.place}>
        {notices.map(({ id, tone, text, action }) => (
          <Toast key={id} tone={tone} end={action && <ActionButton {...action} onDone={() => dismiss(id)} />}>
            {text}
          </Toast>
        ))}
        {children}
      </div>
    </>
  )
}

function ActionButton({ label, onPress, onDone }: NonNullable<Notice['action']> & { onDone(): void }) {
  const press = () => {
    onDone()
    onPress()
  }
  return (
    <Button kind="quiet" size="small" onClick={press}>
      {label}
    </Button>
  )
}

/** For a notice that the person may send away. */
export const DismissButton = ({ onClick }: { onClick(): void }) => (
  <IconButton size="small" title="Dismiss" onClick={onClick}>
    <X size={14} />
  </IconButton>
)
