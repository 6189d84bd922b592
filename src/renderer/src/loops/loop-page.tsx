/*
 * Puts the loops and the autocron jobs on one page, with a switch between the two tabs. The page
 * reads the loops, the open loop and the layout once and hands them down, so both tabs work from
 * the same state. Whether the page is in front reaches deeper components through
 * LoopPageActiveContext.
 */
import { useRef } from 'react'
import { changeLoopView, useLoopView } from '../model/tabs/loop-tab'
import { Segments } from '../ui/choices'
import { Page, type PageProps } from '../ui/page/page'
import { AutocronPanel } from './autocron/autocron-panel'
import styles from './loop-page.module.css'
import { LoopPageActiveContext, useLoopLayout } from './page-layout'
import { LoopsTab } from './projects/loops-tab'
import { useLoops } from './projects/use-loops'
import { useOpenLoops } from './projects/use-open-loops'

/** Agents that repeat a task, and prompts that start at their times. */
export function LoopPage(props: PageProps) {
  const { active } = props
  const tab = useLoopView(view => view.tab)
  const body = useRef<HTMLDivElement>(null)
  // Measures the body, not the window. The ref is filled by the time the layout effect reads it,
  // so the right layout is set before the first paint.
  const layout = useLoopLayout(body)
  const loops = useLoops(active)
  // Held above the tabs because the autocron panel also selects loops, through onShowLoop.
  const open = useOpenLoops(loops)
  const count = loops.projects.length
  // LoopsTab stays mounted behind the other tab and only learns isShown, whereas AutocronPanel is
  // mounted anew each time and starts without its former state. The caller's props are spread
  // last, so they win over the ones set here.
  return (
    <LoopPageActiveContext value={active}>
      <Page
        title="Loop Dashboard"
        hidesTitle={layout.mode === 'collapsed'}
        closeLabel="Close the Loop tab"
        data-loop-page
        beside={
          <div className={layout.mode === 'collapsed' ? undefined : styles.tabs}>
            <Segments
              label="Show"
              choices={[
                { value: 'loops', label: 'Loops', detail: count > 0 ? `(${count})` : undefined },
                { value: 'autocron', label: 'Autocron' },
              ]}
              value={tab}
              onChange={tab => changeLoopView({ tab })}
            />
          </div>
        }
        {...props}
      >
        <div ref={body} className={styles.body}>
          <LoopsTab layout={layout} loops={loops} open={open} isShown={tab === 'loops'} />
          {tab === 'autocron' && (
            <AutocronPanel
              layout={layout}
              projects={loops.projects}
              onShowLoop={open.select}
              onShowSessions={props.onShowSessions}
            />
          )}
        </div>
      </Page>
    </LoopPageActiveContext>
  )
}
