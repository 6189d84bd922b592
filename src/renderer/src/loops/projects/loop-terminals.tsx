/*
 * Keeps a terminal mounted for each opened loop that still has its project, and marks the selected
 * one as the one to see. LoopTerminals matches the opened ids with projects and sessions, and
 * LoopTerminal wraps the terminal view and gives it the keyboard when the person turns to it.
 * Hints fill in while a session is still to come, when the loop was removed, or when it wasn't
 * opened yet.
 */
import { Infinity as Loop } from 'lucide-react'
import { useEffect, useRef } from 'react'
import type { LoopProject, LoopSession, LoopState } from '../../../../shared/schedule/loops'
import { useWindow } from '../../model/model'
import { TerminalView } from '../../terminal/terminal-view'
import { EmptyPlace } from '../../ui/places'
import { useLoopPageActive } from '../page-layout'
import styles from './projects.module.css'
import { areLoopsKnown } from './use-loops'
import type { OpenLoops } from './use-open-loops'

interface LoopTerminalsProps {
  loops: LoopState
  open: OpenLoops
  /** False while another tab of the page lies in front. */
  isShown: boolean
}

/** The terminals of all loops that were opened, of which one can be seen. */
export function LoopTerminals({ loops, open, isShown }: LoopTerminalsProps) {
  const { projects, sessions } = loops
  const { selected, isGone, openedIds, turnedTo } = open
  const active = useLoopPageActive()
  // While the loops aren't known yet this is false, which React draws as nothing, so the empty
  // dashboard doesn't flash up at the start.
  if (!selected) return areLoopsKnown(loops) && <EmptyDashboard />
  const hint = isGone ? `“${selected.name}” was removed.` : 'Select a project to open a terminal'
  return (
    <>
      {openedIds.map(id => {
        const project = projects.find(project => project.id === id)
        // An opened id can outlast its project. Its terminal is then unmounted, and the hint below
        // says that the loop was removed.
        if (!project) return null
        const session = sessions.find(({ loopProjectId }) => loopProjectId === id)
        // The others stay mounted with data-selected false, so changing the selection doesn't
        // build their terminals anew. To count as visible, a terminal must also be on the tab that
        // is shown and on a page in front.
        const isSelected = id === selected.id
        return (
          <div key={id} className={styles.terminal} data-selected={isSelected && isShown}>
            {session ? (
              <LoopTerminal
                project={project}
                session={session}
                visible={active && isShown && isSelected}
                turns={turnedTo.id === id ? turnedTo.count : 0}
              />
            ) : (
              <p className={styles.hint}>Starting terminal…</p>
            )}
          </div>
        )
      })}
      {(isGone || !openedIds.includes(selected.id)) && <p className={styles.hint}>{hint}</p>}
    </>
  )
}

interface LoopTerminalProps {
  project: LoopProject
  session: LoopSession
  visible: boolean
  /** How often the person turned to it. */
  turns: number
}

function LoopTerminal({ project, session, visible, turns }: LoopTerminalProps) {
  const fontSize = useWindow(model => model.terminalFontSize)
  const settings = useWindow(model => model.settings)
  const box = useRef<HTMLDivElement>(null)
  // A count, not a flag, so turning to the same loop once more changes it and moves the keyboard
  // again. Falling back to 0 when another loop is chosen does nothing. The effect also runs on
  // mounting, so a loop turned to while its session was still starting gets the keyboard once its
  // terminal is there.
  useEffect(() => {
    if (turns > 0) box.current!.querySelector('textarea')?.focus()
  }, [turns])
  return (
    <div ref={box}>
      <TerminalView
        id={session.terminalId}
        cwd={project.path}
        visible={visible}
        // A person who only comes back to the page finds the keyboard on the page, from where Escape leads out.
        shouldFocusOnShow={() => false}
        fontSize={fontSize}
        fontFamily={settings.terminalFontFamily}
        shell={settings.defaultShell}
        keyboardSettings={settings.keyboard}
        fileLinksEnabled={settings.terminalFileLinks ?? true}
        linkSchemes={settings.terminalLinkSchemes}
      />
    </div>
  )
}

const EmptyDashboard = () => (
  <div className={styles.empty}>
    <Loop size={32} strokeWidth={1.5} />
    <EmptyPlace title="No loop projects" text="Track Claude Code /loop iterations per workspace." />
    <p className={styles.tip}>
      <b>Tip:</b> Switch the sidebar to <b>Folders</b> view, right-click a workspace, and choose “Promote to
      Loop” to add it here.
    </p>
  </div>
)
