import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import styles from './session-peek-panel.module.css'

const SHELL_TAIL_LINES = 40
const SHELL_TAIL_REFRESH_MS = 3000
/** So near to the end, the text is followed. */
const STICK_TO_BOTTOM_PX = 24

/** The last lines without the empty ones at the end. */
export function shellTailLines(lines: readonly string[], max = SHELL_TAIL_LINES): readonly string[] {
  const end = lines.findLastIndex(line => line.trim() !== '') + 1
  return lines.slice(Math.max(0, end - max), end)
}

/** What a shell printed last. It is only read here; the session itself can be typed into. */
export function ShellTail({ sessionId }: { sessionId: string }) {
  const lines = useShellTail(sessionId)
  const box = useRef<HTMLPreElement>(null)
  const isAtEnd = useRef(true)
  // biome-ignore lint/correctness/useExhaustiveDependencies: new lines move the end
  useLayoutEffect(() => {
    if (isAtEnd.current) box.current!.scrollTop = box.current!.scrollHeight
  }, [lines])
  const noteScroll = () => {
    const { scrollHeight, scrollTop, clientHeight } = box.current!
    isAtEnd.current = scrollHeight - scrollTop - clientHeight < STICK_TO_BOTTOM_PX
  }
  const text = lines === null ? 'Reading…' : lines.join('\n') || 'Nothing printed yet.'
  return (
    <div className={styles.tail}>
      <p>No chat for this session — its last lines. Go to session to type in it.</p>
      <pre ref={box} data-empty={!lines?.length} onScroll={noteScroll}>
        {text}
      </pre>
    </div>
  )
}

/** Null until the first answer. */
function useShellTail(sessionId: string): readonly string[] | null {
  const [lines, setLines] = useState<readonly string[] | null>(null)
  useEffect(() => {
    let hasEnded = false
    const read = async () => {
      const recent = await window.api.feedbackTerminalContext(sessionId).then(
        ({ terminal }) => terminal?.recentLines ?? [],
        error => {
          console.warn('[peeks] The last lines of a terminal could not be read:', error)
          return []
        },
      )
      if (hasEnded) return
      const next = shellTailLines(recent)
      setLines(held => (held?.join('\n') === next.join('\n') ? held : next))
    }
    void read()
    const timer = setInterval(read, SHELL_TAIL_REFRESH_MS)
    return () => {
      hasEnded = true
      clearInterval(timer)
    }
  }, [sessionId])
  return lines
}
