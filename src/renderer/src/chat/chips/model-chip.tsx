/*
 * Shows the current model and effort on a chip and, where the agent allows it, lets the user
 * change them by sending slash commands. The panel goes through up to three views: the menu sets a
 * choice, a confirmation explains what the choice affects, and a refusal view appears when sending
 * fails. Nothing is sent before the confirmation. The displayed model and effort come from the
 * meta and are not set here, so a sent command alone doesn't change the label.
 */
import { type KeyboardEvent, type MouseEvent, useLayoutEffect, useRef, useState } from 'react'
import { type AgentKind, can } from '../../../../shared/agents'
import type { ChatResult } from '../../../../shared/conversation/chat-result'
import type { TranscriptMeta } from '../../../../shared/conversation/metadata'
import { modelLabel } from '../../../../shared/conversation/model-label'
import { errorWords } from '../../../../shared/text/error-words'
import { Button } from '../../ui/button'
import { MenuHeading, MenuNote, MenuRule } from '../../ui/layers/menu'
import { Spinner } from '../../ui/measures'
import { showToast } from '../../ui/notices/toast'
import { useIsShown } from '../is-shown'
import { ChipPanel, PanelButtons, PanelRow, PanelText, PanelTitle } from './chip-panel'
import styles from './model-chip.module.css'
import { StatusChip } from './status-chip'

/**
 * The alias is what is typed after "/model"; the label is what the row and the confirmation show.
 */
const CLAUDE_MODELS = [
  { label: 'Default', alias: 'default', note: 'the model your plan recommends' },
  { label: 'Opus', alias: 'opus', note: 'most capable' },
  { label: 'Sonnet', alias: 'sonnet', note: 'everyday work' },
  { label: 'Haiku', alias: 'haiku', note: 'fastest' },
]

/**
 * Each level is used as the button's text, as the argument of "/effort" and in the comparison with
 * the current effort, so the spelling must match what the meta reports.
 */
const CLAUDE_EFFORTS = ['low', 'medium', 'high', 'xhigh', 'max']

interface ModelChipProps {
  /** Null when the chat can't change the model. */
  agent: AgentKind | null
  meta: TranscriptMeta | null
  working: boolean
  /**
   * May answer with a rejected status or throw; the panel shows the user either one as a problem.
   */
  onCommand(text: string): Promise<ChatResult>
  onOpenTerminal?(): void
}

/** The model and how hard it thinks. Its menu types the agent's own commands. */
export function ModelChip({ agent, meta, working, onCommand, onOpenTerminal }: ModelChipProps) {
  // Null means closed. The object also remembers whether the press fell on the effort, which
  // decides where the keyboard lands in the menu.
  const [opening, setOpening] = useState<{ atEffort: boolean } | null>(null)
  const model = meta?.model ?? null
  const effort = meta?.effort ?? null
  const reasoning = effort ? ` · reasoning ${effort}` : ''
  const label = (
    <>
      <ModelName id={model} />
      {effort && <span data-effort>· {effort}</span>}
    </>
  )
  // Comes after the hook, which React needs to run in each render. Without an agent nothing is
  // shown, even if the model is known.
  if (!agent) return null
  if (!can(agent, 'changeModel')) {
    return (
      model && <StatusChip title={`${model}${reasoning} — change it in the terminal`}>{label}</StatusChip>
    )
  }

  const toggle = ({ target }: MouseEvent) => {
    // Looks upwards from what was pressed, so a press on anything within the effort's span counts.
    // A press by keyboard has the button itself as its target and therefore opens at the models.
    const atEffort = target instanceof Element && target.closest('[data-effort]') !== null
    setOpening(opening ? null : { atEffort })
  }
  const close = () => setOpening(null)
  return (
    <div className={styles.place}>
      <StatusChip
        title={`${model ?? 'Model not recorded yet'}${reasoning} — change model or effort`}
        aria-haspopup="dialog"
        aria-expanded={opening !== null}
        onClick={toggle}
      >
        {label}
      </StatusChip>
      <ChipPanel label="Model and effort" open={opening !== null} align="end" onClose={close}>
        <ModelPanel
          isClaude={agent === 'claude'}
          now={`${model ?? 'not recorded yet'}${reasoning}`}
          effort={effort}
          atEffort={opening?.atEffort ?? false}
          working={working}
          onCommand={onCommand}
          onOpenTerminal={onOpenTerminal}
          onClose={close}
        />
      </ChipPanel>
    </div>
  )
}

function ModelName({ id }: { id: string | null }) {
  // Without an id the word "Model" stands in and counts as named, so it doesn't get the style for
  // raw ids.
  const { text, named } = id ? modelLabel(id) : { text: 'Model', named: true }
  return <b className={named ? undefined : styles.id}>{text}</b>
}

interface ModelPanelProps extends Pick<ModelChipProps, 'working' | 'onCommand' | 'onOpenTerminal'> {
  isClaude: boolean
  /**
   * The model and effort as one ready-made text for the menu's heading.
   */
  now: string
  effort: string | null
  atEffort: boolean
  onClose(): void
}

interface Choice {
  /**
   * The exact text that is sent; the confirmation also compares it to pick its words.
   */
  command: string
  label: string
}

/** What is chosen here may change the agent's defaults, so it is asked before it is typed. */
function ModelPanel(props: ModelPanelProps) {
  const { isClaude, working, onCommand, onOpenTerminal, onClose } = props
  // Choice and refusal together select the view: refusal wins over choice, and with neither the
  // menu shows. Cancel clears the choice and so leads back to the menu.
  const [choice, setChoice] = useState<Choice | null>(null)
  const [refusal, setRefusal] = useState<string | null>(null)
  const [isSending, setIsSending] = useState(false)
  const isShown = useIsShown()

  // A rejected result and a thrown error both end in one problem text, so the steps after the wait
  // need to tell apart only success and failure.
  const run = async (command: string) => {
    setIsSending(true)
    let problem: string | null = null
    try {
      const result = await onCommand(command)
      if (result.status === 'rejected') problem = result.message
    } catch (error) {
      problem = errorWords(error)
    }
    // The wait may outlast the panel. A problem must then go to a toast, since a refusal set here
    // would not be seen; a success needs no word.
    if (!isShown.current) {
      if (problem !== null) showToast({ tone: 'failed', text: problem })
      return
    }
    setIsSending(false)
    // The choice stays set after a failure, but the refusal is tested first in the render, so the
    // confirmation doesn't come back.
    if (problem === null) onClose()
    else setRefusal(problem)
  }

  if (refusal !== null) {
    return (
      <>
        <PanelTitle>Not sent</PanelTitle>
        <PanelText>{refusal}</PanelText>
        <PanelButtons>
          {onOpenTerminal && (
            <Button
              size="small"
              onClick={() => {
                onClose()
                onOpenTerminal()
              }}
            >
              Open Terminal
            </Button>
          )}
          <Button size="small" autoFocus onClick={onClose}>
            Close
          </Button>
        </PanelButtons>
      </>
    )
  }
  if (choice) {
    // The bare command names no model, so the button can't say "Use" with a label.
    const isPicker = choice.command === '/model'
    return (
      <>
        <PanelTitle>
          {choice.command === '/effort max' ? 'This session only' : 'Also changes the default'}
        </PanelTitle>
        <PanelText>
          {consequenceOf(choice, isClaude)}
          {working && ' The agent is working: the command waits for the turn to end.'}
        </PanelText>
        <PanelButtons>
          {isSending ? (
            <Spinner label="Sending" />
          ) : (
            <Button size="small" onClick={() => setChoice(null)}>
              Cancel
            </Button>
          )}
          <Button
            size="small"
            kind="primary"
            autoFocus
            disabled={isSending}
            onClick={() => void run(choice.command)}
          >
            {isPicker ? 'Open the picker' : `Use ${choice.label}`}
          </Button>
        </PanelButtons>
      </>
    )
  }
  return <ModelMenu {...props} onChoose={setChoice} />
}

/**
 * The order of the tests matters: "/effort max" also starts with "/effort" and would otherwise get
 * the text about a saved default. What remains is a model choice, including the picker, whose
 * label "the model you pick" is worded to fit the sentence.
 */
function consequenceOf({ command, label }: Choice, isClaude: boolean): string {
  if (!isClaude) return 'Codex may save the model you pick as its default for new sessions (config.toml).'
  if (command === '/effort max') {
    return `Claude Code keeps ${label} for this session only — it does not save max as a default, so new Claude sessions keep the effort they had.`
  }
  if (command.startsWith('/effort')) {
    return `Claude Code saves a /effort choice as your default for new sessions (its settings.json). This also changes your default effort for new Claude sessions: they will use ${label}.`
  }
  return `Claude Code saves a /model choice as your default for new sessions (its settings.json). This session and every new Claude Code session will use ${label}.`
}

interface ModelMenuProps extends Pick<ModelPanelProps, 'isClaude' | 'now' | 'effort' | 'atEffort'> {
  onChoose(choice: Choice): void
}

/**
 * Mounted afresh whenever the panel returns from a confirmation, so its effect places the keyboard
 * again, at the effort if the panel was opened from there.
 */
function ModelMenu({ isClaude, now, effort, atEffort, onChoose }: ModelMenuProps) {
  const menu = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    // The button that led back here is gone, and the keyboard with it.
    if (!atEffort && document.activeElement !== document.body) return
    // In order of preference: the current level, then the first level if none is checked, then the
    // picker row for an agent whose menu has no levels.
    const efforts = ['[role="radio"][aria-checked="true"]', '[role="radio"]', '[data-picker]']
    // Selectors that find nothing add nothing to the list, so its first entry is the best match
    // present. Opened elsewhere than at the effort, the first button is taken.
    const [place] = (atEffort ? efforts : ['button']).flatMap(
      selector => menu.current!.querySelector<HTMLElement>(selector) ?? [],
    )
    // Scrolls only as far as needed, and not at all if the place is already in view.
    place?.scrollIntoView({ block: 'nearest' })
    place?.focus()
  }, [atEffort])
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: keys come from the buttons inside
    <div ref={menu} onKeyDown={stepWithArrows}>
      <MenuHeading>Now: {now}</MenuHeading>
      {isClaude &&
        CLAUDE_MODELS.map(({ label, alias, note }) => (
          <PanelRow key={alias} detail={note} onClick={() => onChoose({ command: `/model ${alias}`, label })}>
            {label}
          </PanelRow>
        ))}
      <PanelRow
        data-picker
        className={styles.picker}
        detail="picker in the terminal"
        onClick={() => onChoose({ command: '/model', label: 'the model you pick' })}
      >
        {isClaude ? 'Other model…' : 'Change model or effort…'}
      </PanelRow>
      <MenuRule />
      <MenuHeading>Effort</MenuHeading>
      {isClaude ? (
        <div className={styles.efforts} role="radiogroup" aria-label="Effort">
          {CLAUDE_EFFORTS.map(level => (
            // biome-ignore lint/a11y/useSemanticElements: choosing one asks first, and doesn't tick it
            <button
              key={level}
              type="button"
              role="radio"
              aria-checked={level === effort}
              onClick={() => onChoose({ command: `/effort ${level}`, label: `${level} effort` })}
            >
              {level}
            </button>
          ))}
        </div>
      ) : (
        <MenuNote>
          Codex sets it in its /model picker: Change model or effort… above, in the terminal.
        </MenuNote>
      )}
    </div>
  )
}

/**
 * Both axes move through one sequence, so the arrows lead from the model rows on into the row of
 * effort levels.
 */
const STEPS: Record<string, number | undefined> = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 }

function stepWithArrows(event: KeyboardEvent<HTMLElement>): void {
  // Other keys have no entry and keep their usual effect, such as Enter or Tab.
  const step = STEPS[event.key]
  if (!step) return
  // Keeps the arrow from also scrolling the panel.
  event.preventDefault()
  const buttons = [...event.currentTarget.querySelectorAll('button')]
  const index = buttons.indexOf(document.activeElement as HTMLButtonElement)
  // Adding the length before the remainder keeps the index from going negative: with ten buttons,
  // up from the first gives (0 - 1 + 10) % 10 = 9, the last, and down from the last gives 10 % 10
  // = 0.
  buttons[(index + step + buttons.length) % buttons.length]?.focus()
}
