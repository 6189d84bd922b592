/*
 * Shows the first steps in two forms: a full card with all steps, and a compact one in the sidebar
 * with just the next step. Both read the same shared state, share the head with its count and
 * progress, and stay away while the welcome is open. The next step is worked out from that state
 * on each render, so a finished step moves both forms on without anything being stored here.
 */
import { Check, FolderPlus, X } from 'lucide-react'
import {
  type GettingStartedAnswer,
  type GettingStartedStep,
  gettingStartedReplayedDone,
  stepsOf,
} from '../../../shared/getting-started'
import { useWindow } from '../model/model'
import { Button, IconButton } from '../ui/button'
import { Progress } from '../ui/measures'
import { ConnectAiActions } from './connect-ai-actions'
import { dismissGettingStarted, useGettingStarted } from './getting-started'
import styles from './getting-started-card.module.css'
import { useIsWelcomeOpen } from './welcome'

/**
 * Typed as a record over all steps, so a step added to the shared type won't compile until it has
 * its text here.
 */
const STEP_TEXT: Readonly<Record<GettingStartedStep, { title: string; hint: string }>> = {
  folder: {
    title: 'Add a project folder',
    hint: 'Sidebar header › + (Add Workspace), then pick the folder you work in.',
  },
  agent: {
    title: 'Start Claude Code or Codex',
    hint: 'Click + on the folder row › Claude Code or Codex.',
  },
  chat: {
    title: 'Send your first message',
    hint: 'Type a request to the agent and press Enter — in Terminal or Chat.',
  },
  ai: {
    title: 'Connect an AI agent',
    hint: 'Let Claude Code or Codex open and drive sessions here: turn on the API, install the skill.',
  },
}

/** All steps, where a session would be. */
export function GettingStartedCard({ onAddFolder }: { onAddFolder(): void }) {
  const state = useGettingStarted()
  const isWelcomeOpen = useIsWelcomeOpen()
  // Stands after the hooks, which React needs to run in the same order on every render.
  if (!state || isWelcomeOpen) return null
  const next = nextStep(state)
  return (
    <article className={styles.full} aria-label="Getting started">
      <Head state={state} closeSize="small" />
      <ol>
        {stepsOf(state).map((step, index) => {
          // Looked up for each step on its own, so a later step can show as done while an earlier
          // one is still the next.
          const isDone = state.done[step] === true
          return (
            <li
              key={step}
              className={styles.step}
              data-state={isDone ? 'finished' : step === next ? 'next' : 'later'}
            >
              <span className={styles.number}>
                {isDone ? <Check size={12} aria-label="Done" /> : index + 1}
              </span>
              <div className={styles.title}>
                <span>{STEP_TEXT[step].title}</span>
                {state.alreadyDone.includes(step) && <small>Already done</small>}
              </div>
              {!isDone && (
                <div className={styles.text}>
                  <p>{STEP_TEXT[step].hint}</p>
                  {step === 'folder' && (
                    <div className={styles.buttons}>
                      <Button
                        ref={next === 'folder' ? takeFreeKeyboard : undefined}
                        kind={next === 'folder' ? 'primary' : 'plain'}
                        size="small"
                        icon={<FolderPlus size={14} />}
                        onClick={onAddFolder}
                      >
                        Add folder…
                      </Button>
                    </div>
                  )}
                  {step === 'ai' && <ConnectAiActions reading={state.ai} />}
                </div>
              )}
            </li>
          )
        })}
      </ol>
    </article>
  )
}

/** With nothing open yet, the keyboard would start nowhere. */
function takeFreeKeyboard(button: HTMLElement | null): void {
  // Used as a ref, so React calls it with the button when it appears or becomes the next step, and
  // with null when it goes. Focus is taken only while it rests on the body; a field in which
  // someone types keeps it.
  if (document.activeElement === document.body) button?.focus()
}

/** In a narrower sidebar it would leave no room for the sessions. */
const MIN_WIDTH = 180

/** The next step only, at the sidebar's foot while sessions are on screen. */
export function NextStepCard() {
  const state = useGettingStarted()
  const isWelcomeOpen = useIsWelcomeOpen()
  // Neither a session nor a split is on screen. The compact form then gives way, so that it
  // doesn't repeat the full card.
  const isEmpty = useWindow(model => model.activeSessionId === null && model.splitLayout === null)
  const hasRoom = useWindow(model => model.sidebarWidth >= MIN_WIDTH)
  // A sidebar of exactly 180 still has room; at 179 the card is gone.
  if (!state || isWelcomeOpen || isEmpty || !hasRoom) return null
  // Undefined once all steps are done. The card then shrinks to its head, which can still be
  // closed.
  const next = nextStep(state)
  return (
    <article className={styles.compact} aria-label="Getting started">
      <Head state={state} closeSize="tiny" />
      {next && (
        <>
          <p className={styles.title}>{STEP_TEXT[next].title}</p>
          <div className={styles.text}>
            <p>{STEP_TEXT[next].hint}</p>
            {next === 'ai' && <ConnectAiActions reading={state.ai} />}
          </div>
        </>
      )}
    </article>
  )
}

/** The first steps stand in the window and ask for a folder. */
export function useAsksForFolder(): boolean {
  // Holds under the same conditions as the full card, with the folder as its next step, so it is
  // false before the state is there and while the welcome covers the window.
  const state = useGettingStarted()
  const isWelcomeOpen = useIsWelcomeOpen()
  return state !== null && !isWelcomeOpen && nextStep(state) === 'folder'
}

/**
 * The first step in the order of stepsOf that isn't done. With folder and chat done but agent not,
 * this is agent, although a later step is finished.
 */
const nextStep = (state: GettingStartedAnswer) => stepsOf(state).find(step => !state.done[step])

/**
 * Shared by both forms, which differ only in the size of the close button. Closing hides the
 * checklist as a whole, not just the form in which it was pressed.
 */
function Head({ state, closeSize }: { state: GettingStartedAnswer; closeSize: 'small' | 'tiny' }) {
  // The number of steps isn't fixed, so the count, the progress and the wording of the note all go
  // by this list.
  const steps = stepsOf(state)
  // Counts only steps in the list, so the progress stays between 0 and 1: two done of four give
  // 2/4 and 0.5.
  const doneCount = steps.filter(step => state.done[step]).length
  return (
    <>
      <header className={styles.head}>
        <h3>Getting started</h3>
        {doneCount}/{steps.length}
        <IconButton
          size={closeSize}
          title="Hide the checklist (Settings › General › Onboarding shows it again)"
          aria-label="Hide the checklist"
          onClick={dismissGettingStarted}
        >
          <X size={14} />
        </IconButton>
      </header>
      <div className={styles.progress}>
        <Progress label="Steps done" value={doneCount / steps.length} />
      </div>
      {gettingStartedReplayedDone(state) && (
        <p className={styles.note}>
          You've already done all {steps.length === 4 ? 'four' : 'three'} steps — nothing to set up again.
          Close this with ✕.
        </p>
      )}
    </>
  )
}
