/*
 * Draws the playground list with a heading, a button for a new playground and an upper edge that
 * can be dragged. The height lives in the component's state while the edge moves and goes to local
 * storage at the end of the drag, from where the next mount reads it.
 */
import { Plus } from 'lucide-react'
import { type ReactNode, useRef, useState } from 'react'
import { handleCreatePlayground } from '../model/edits/workspaces'
import { Button } from '../ui/button'
import { readStorage, writeStorage } from '../ui/local-storage'
import { edgeDrag } from './edge-drag'
import { revealWorkspace } from './reveal-workspace'
import styles from './sidebar.module.css'
import { SidebarList } from './sidebar-list'

const STORAGE_KEY = 'sidebar-playground-height'
const DEFAULT_HEIGHT = 200
const MIN_HEIGHT = 100
/** Of the sidebar's height. */
const MAX_SHARE = 0.6

interface PlaygroundPaneProps {
  /** Without any playground the pane takes no more room than its heading. */
  isEmpty: boolean
  children: ReactNode
}

/** Throw-away workspaces, below the lasting ones. */
export function PlaygroundPane({ isEmpty, children }: PlaygroundPaneProps) {
  const pane = useRef<HTMLElement>(null)
  // The function form reads the storage on the first render only.
  const [height, setHeight] = useState(() => readHeight(readStorage(STORAGE_KEY)))
  const edge = edgeDrag({
    onMove: ({ clientY }) => {
      const column = pane.current!.parentElement!.getBoundingClientRect()
      // The pane grows upwards from the bottom of its parent: with the bottom at 900 and the
      // pointer at 650 it becomes 250 high.
      const next = Math.round(column.bottom - clientY)
      // A height out of range is dropped, not clamped, so the pane keeps the last one that fitted.
      // In a column 900 high the limit is 540.
      if (next >= MIN_HEIGHT && next <= column.height * MAX_SHARE) setHeight(next)
    },
    onEnd: () => writeStorage(STORAGE_KEY, String(height)),
  })
  return (
    <section ref={pane} className={styles.playground} style={isEmpty ? undefined : { height }}>
      {!isEmpty && <div className={styles.topEdge} {...edge} />}
      <header className={styles.playgroundHead}>
        <h3>PLAYGROUND</h3>
        <Button
          kind="quiet"
          size="small"
          className={styles.newPlayground}
          icon={<Plus size={14} />}
          // A double click makes one.
          onClick={({ detail }) => detail < 2 && createPlayground()}
        >
          New Playground
        </Button>
      </header>
      <SidebarList className={styles.playgroundRows}>{children}</SidebarList>
    </section>
  )
}

async function createPlayground(): Promise<void> {
  revealWorkspace(await handleCreatePlayground())
}

function readHeight(text: string | null): number {
  // Missing or unreadable text gives 200, and a stored “40” is raised to 100.
  const height = Number.parseInt(text ?? '', 10)
  return Number.isNaN(height) ? DEFAULT_HEIGHT : Math.max(height, MIN_HEIGHT)
}
