/*
 * Draws a question of the agent as a card with its steps, its answers and a way into the terminal.
 * Typed words and ticks are held by PromptCard and not by Body, so folding, which removes Body,
 * loses neither; both are also kept by session outside the component. An answer goes up from Body
 * through onAnswer to answering.answer, and the sending state comes back down to block input and
 * keep the sent answer in view. The remaining helpers deal with low windows, where a keyboard or
 * the end of a scroll area can hide answers.
 */
import {
  Check,
  ChevronDown,
  ChevronUp,
  CircleQuestionMark,
  ClipboardList,
  ShieldQuestionMark,
  SquareTerminal,
  X,
} from 'lucide-react'
import { type KeyboardEvent, type MouseEvent, useEffect, useRef, useState } from 'react'
import {
  type AgentPrompt,
  type AnswerWords,
  answerWords,
  type PromptOption,
  type PromptStep,
} from '../../../../shared/conversation/agent-prompt'
import { Button, IconButton } from '../../ui/button'
import { classes } from '../../ui/classes'
import { draftAt, writeDraft } from '../../ui/drafts'
import { TextField } from '../../ui/field'
import { Chip, Key } from '../../ui/marks/labels'
import { Spinner } from '../../ui/measures'
import { useOnePress } from '../../ui/one-press'
import { inOrder } from '../markdown/in-order'
import { PlanText } from './plan-text'
import styles from './prompt-card.module.css'
import type { Answering } from './use-answering'

/**
 * A kind that is not listed here gets the plain question mark.
 */
const ICONS = { plan: ClipboardList, permission: ShieldQuestionMark, trust: ShieldQuestionMark }

interface PromptCardProps {
  sessionId: string
  prompt: AgentPrompt
  answering: Answering
  onOpenTerminal(): void
  /** The number that was typed into the message box and waits to be confirmed. */
  picked: number | null
  onConfirmPick(): void
  onCancelPick(): void
  /**
   * Blocks the answers just as sending does; folding and the button to the terminal still work.
   */
  readOnly: boolean
  touch: boolean
  /**
   * Null while nothing is looked for. A change of this value also sets aside the fold that was
   * chosen before.
   */
  search: number | null
  /** It comes while the person reads something else in the chat, of which a phone would show nothing any more. */
  disturbs: boolean
}

/** A question that the agent shows in its terminal. */
export function PromptCard(props: PromptCardProps) {
  const { sessionId, prompt, answering, readOnly, touch, search } = props
  const { sending, error } = answering
  const [customText, setCustomText] = useOwnAnswer(sessionId, prompt.signature)
  // A fold counts only for the search value it was made under. On a phone, a card left open with
  // search null folds when search becomes 3; opened there, it is stored with 3 and stays open
  // until the value changes again.
  const [fold, setFold] = useState({ isFolded: touch && props.disturbs, search: null as number | null })
  /** A phone has no room for it beside what is looked for. */
  const isFolded = fold.search === search ? fold.isFolded : touch && search !== null
  const [ticks, setTicks] = useTicks(sessionId, prompt)
  const onePress = useOnePress(prompt.signature, true)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each question comes with its answers
  useEffect(() => {
    // Only an empty message box gives up the focus; with words in it, the person is still writing
    // and the keyboard stays.
    if (!isFolded && !messageBoxAboveKeyboard()?.value) showAnswers()
  }, [prompt.signature])

  const answer = async (words: AnswerWords) => {
    // Emptying the text also removes its draft. When the answer did not get through, both stay for
    // another try.
    if (await answering.answer(words)) setCustomText('')
  }

  const Icon = ICONS[prompt.kind as keyof typeof ICONS] ?? CircleQuestionMark
  const foldTitle = isFolded ? 'Show the question' : 'Fold the question'
  return (
    <section className={styles.card} aria-label="The agent's question" {...onePress}>
      <div className={styles.head}>
        <Icon size={16} />
        <span>{prompt.question || 'The agent is waiting for an answer'}</span>
        <IconButton
          size="small"
          title={foldTitle}
          aria-expanded={!isFolded}
          onClick={() => {
            setFold({ isFolded: !isFolded, search })
            // Here isFolded is still the value from before the press, so this runs when the card
            // opens.
            if (touch && isFolded) putKeyboardAway()
          }}
        >
          {isFolded ? <ChevronDown size={14} /> : <ChevronUp size={14} />}
        </IconButton>
      </div>
      {prompt.steps && prompt.steps.length > 0 && <Steps steps={prompt.steps} />}
      {!isFolded && (
        <Body
          // Another question begins at its beginning, wherever the last one was scrolled to.
          key={prompt.signature}
          {...props}
          isBusy={sending !== null || readOnly}
          // What is on its way stays in sight until its question goes.
          ticks={sending && 'optionIndices' in sending ? sending.optionIndices : ticks}
          onTick={setTicks}
          customText={(sending && 'customText' in sending && sending.customText) || customText}
          onType={setCustomText}
          onAnswer={answer}
        />
      )}
      {error !== null && (
        <p className={styles.error} role="alert">
          {error}
        </p>
      )}
      <div className={styles.foot} data-answerable={prompt.answerable || undefined}>
        {sending ? (
          <p className={styles.sending} role="status">
            <Spinner label="" />
            <span className="truncate">Sending {answerWords(sending, prompt)}…</span>
          </p>
        ) : (
          <span>
            {!prompt.answerable &&
              (prompt.multi
                ? 'Multiple choice — pick in the terminal.'
                : 'This menu is answered in the terminal.')}
          </span>
        )}
        <Button
          kind="quiet"
          size="small"
          icon={<SquareTerminal size={14} />}
          onClick={() => props.onOpenTerminal()}
        >
          Answer in Terminal
        </Button>
      </div>
    </section>
  )
}

/** Above the keyboard of a phone that is held sideways, it leaves no room for answers. */
function messageBoxAboveKeyboard(): HTMLTextAreaElement | null {
  // Any focused textarea counts while the root element is marked as tight. A focused input does
  // not, so typing an own answer there is not cut short.
  const field = document.activeElement
  const isTight = document.documentElement.hasAttribute('data-tight')
  return isTight && field instanceof HTMLTextAreaElement ? field : null
}

/**
 * Unlike showAnswers, this takes the focus from whatever has it, in a window of any height.
 */
const putKeyboardAway = () => document.activeElement instanceof HTMLElement && document.activeElement.blur()

/** Puts a keyboard away that hides them. Answers whether there was one. */
export function showAnswers(): boolean {
  // The result lets MoreBelow spend a press on the keyboard alone, without scrolling as well.
  const box = messageBoxAboveKeyboard()
  box?.blur()
  return box !== null
}

/** The person's own words, as long as the question is the same. */
function useOwnAnswer(sessionId: string, signature: string) {
  // One draft for each session, not for each question. The signature stored with it tells whether
  // it belongs to the question at hand.
  const place = `answer:${sessionId}`
  const [text, setText] = useState(() => {
    // Read once, when the card mounts. The draft is of unknown shape, so the text is taken only if
    // it is a string.
    const kept = draftAt(place) as { signature?: unknown; text?: unknown } | null
    return kept?.signature === signature && typeof kept.text === 'string' ? kept.text : ''
  })
  const write = (next: string) => {
    setText(next)
    // An empty text is written as null, so no draft with nothing in it is kept.
    writeDraft(place, next === '' ? null : { signature, text: next })
  }
  return [text, write] as const
}

/** By session. Whoever has looked into the terminal meanwhile finds them again. */
const lastTicked = new Map<string, { key: string; ticks: number[] }>()

/** The options that are ticked here. They follow the screen whenever it changes. */
function useTicks(sessionId: string, { signature, options }: AgentPrompt) {
  // Holds the question and the boxes as the screen shows them: three options with only the second
  // one checked give "signature:010". Once a box changes on the screen, the key differs and the
  // ticks made here no longer count.
  const key = `${signature}:${options.map(({ checked }) => (checked ? 1 : 0)).join('')}`
  const onScreen = () => options.flatMap(({ index, checked }) => (checked ? index : []))
  // Starts from what was ticked before the card was last removed; the key decides whether that
  // still fits.
  const [ticked, setTicked] = useState(() => lastTicked.get(sessionId))
  // Worked out at each render, so a changed screen counts at once, without an effect that copies
  // it into the state.
  const current = ticked?.key === key ? ticked.ticks : onScreen()
  const toggle = (index: number) => {
    // Sorted by number, so the order of pressing does not matter: with 0 and 2 ticked, adding 1
    // gives 0, 1, 2. Without the compare function, 10 would come before 2.
    const ticks = current.includes(index)
      ? current.filter(tick => tick !== index)
      : [...current, index].sort((a, b) => a - b)
    // Both are needed: the map survives the card, and the state draws it again.
    lastTicked.set(sessionId, { key, ticks })
    setTicked({ key, ticks })
  }
  return [current, toggle] as const
}

function Steps({ steps }: { steps: readonly PromptStep[] }) {
  // The step that submits is drawn but not counted: two questions, one of them answered, and a
  // submit step read "1 of 2 answered".
  const questions = steps.filter(({ submit }) => !submit)
  const answered = questions.filter(step => step.answered).length
  return (
    <div className={styles.steps}>
      {inOrder(steps, ({ label, answered, submit }) => (
        <span className={classes(answered && styles.isAnswered, submit && styles.isSubmit)}>
          <Chip icon={answered && <Check size={12} />}>{label}</Chip>
        </span>
      ))}
      {questions.length > 0 && (
        <span className={styles.progress}>
          {answered} of {questions.length} answered
        </span>
      )}
    </div>
  )
}

interface BodyProps extends PromptCardProps {
  /**
   * True while an answer is on its way and also when the chat is read only.
   */
  isBusy: boolean
  /**
   * The index of each option, not the number that is printed beside it. While ticks are being
   * sent, these are the sent ones.
   */
  ticks: readonly number[]
  onTick(index: number): void
  customText: string
  onType(text: string): void
  onAnswer(words: AnswerWords): void
}

/**
 * Has two ways to answer. With multiple choice, a press on an option that has a box only ticks it,
 * and the submit button sends ticks and words together; otherwise a press sends that option at
 * once, and the text field sends its words alone.
 */
function Body({ prompt, isBusy, ticks, customText, onAnswer, ...props }: BodyProps) {
  const { kind, context, options, answerable, submitRow, preview } = prompt
  // Also makes sure that there is a submit row, whose label the button below shows.
  const isMultiple = prompt.multi && answerable && submitRow !== undefined
  const hasText = customText.trim() !== ''
  const hasCustom = options.some(({ custom }) => custom)
  // Own words count as one more pick: two ticks and some text make 3, while mere spaces add
  // nothing.
  const count = ticks.length + Number(hasText)
  const { sending } = props.answering
  // Marks the option that is being sent. Null matches no index, so index 0 is not marked by
  // mistake.
  const sentIndex = sending && 'optionIndex' in sending ? sending.optionIndex : null
  const selected = options.find(option => option.selected)?.number ?? null
  const submit = () => {
    // The buttons are disabled by then, but the Enter key comes here without them.
    if (isBusy) return
    // The words are left out when they are blank, and otherwise sent as typed, not trimmed.
    if (isMultiple && count > 0) onAnswer({ optionIndices: [...ticks], ...(hasText && { customText }) })
    else if (!isMultiple && hasText) onAnswer({ customText })
  }
  const handleKey = (event: KeyboardEvent) => {
    // While a word is being composed with an input method, Enter accepts the word and must not
    // send the answer.
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
    event.preventDefault()
    // A key that is held down repeats its event; only the first one submits.
    if (!event.repeat) submit()
  }
  const placeholder =
    kind === 'plan'
      ? 'Tell Claude what to change…'
      : isMultiple
        ? 'Add your own answer (optional)…'
        : 'Type your own answer…'
  return (
    <div className={styles.body}>
      {context.length > 0 && (
        <div className={styles.subject}>
          <div className={styles.context}>
            {kind === 'plan' ? <PlanText lines={context} /> : context.join('\n')}
            <MoreBelow />
          </div>
        </div>
      )}
      <div className={styles.answers}>
        {options
          .filter(({ custom }) => !custom)
          .map(option => (
            <Option
              key={option.index}
              option={option}
              isTicked={isMultiple && option.checked !== undefined ? ticks.includes(option.index) : null}
              isPicked={
                option.index === sentIndex || (props.picked !== null && option.number === props.picked)
              }
              disabled={isBusy || !answerable}
              onChoose={() =>
                isMultiple && option.checked !== undefined
                  ? props.onTick(option.index)
                  : onAnswer({ optionIndex: option.index })
              }
            />
          ))}
        {preview && preview.length > 0 && (
          <figure className={styles.preview}>
            <figcaption>Preview{selected !== null && ` · option ${selected}`}</figcaption>
            <pre>{preview.join('\n')}</pre>
          </figure>
        )}
        {hasCustom && answerable && (
          <div className={styles.answer}>
            <TextField
              size="small"
              aria-label={placeholder}
              placeholder={placeholder}
              value={customText}
              disabled={isBusy}
              onChange={event => props.onType(event.target.value)}
              onKeyDown={handleKey}
            />
            {!isMultiple && (
              <Button disabled={isBusy || !hasText} onClick={submit}>
                {kind === 'plan' ? 'Send' : 'Answer'}
              </Button>
            )}
          </div>
        )}
        {isMultiple && (
          <div className={styles.answer}>
            <Button
              kind="primary"
              className={styles.submit}
              disabled={isBusy || count === 0}
              onClick={submit}
            >
              {submitRow.label} · {count} picked
            </Button>
          </div>
        )}
        {props.picked !== null && (
          <div ref={scrollIntoSight} className={styles.picked} role="status">
            <span>
              Option {props.picked} picked
              <span className={styles.words}>
                {' — '}
                {options.find(({ number }) => number === props.picked)?.label}
              </span>
              <span className={styles.keys}>
                {' — '}
                <Key>Enter</Key> confirms · <Key>Esc</Key> cancels
              </span>
            </span>
            <span>
              <Button
                kind={props.touch ? 'primary' : undefined}
                size="small"
                icon={<Check size={14} />}
                disabled={isBusy}
                onClick={props.onConfirmPick}
              >
                Confirm
              </Button>
              <IconButton size="small" title="Cancel" onClick={props.onCancelPick}>
                <X size={14} />
              </IconButton>
            </span>
          </div>
        )}
        <MoreBelow />
      </div>
    </div>
  )
}

/** One answer stays in sight. */
const ROW_HEIGHT = 56
/**
 * Serves as the observer's threshold and in the comparison, which must agree: the observer reports
 * when this share is crossed.
 */
const HALF = 0.5

/** Often no scroll bar tells that there is more, and nobody should answer what they haven't seen. A press shows it. */
function MoreBelow() {
  // Marks the end of the content. It must be a direct child of the area that scrolls, because its
  // parent is taken as that area, both for watching and for scrolling.
  const end = useRef<HTMLDivElement>(null)
  const [isMore, setIsMore] = useState(false)
  /** Of what is mostly scrolled away, there is nothing to go on with. */
  const [isInSight, setIsInSight] = useState(true)
  useEffect(() => {
    const area = end.current!.parentElement!
    // After a busy moment, several come at once.
    const look = (seen: IntersectionObserverEntry[]) => setIsMore(!seen.at(-1)!.isIntersecting)
    // With the margin, an end that lies up to 6 pixels below the edge still counts as seen, so a
    // tiny rest does not bring up the button.
    const ends = new IntersectionObserver(look, { root: area, rootMargin: '6px' })
    ends.observe(end.current!)
    // Has no root of its own and so measures against the window: less than half of the area in
    // view hides the button.
    const areas = new IntersectionObserver(seen => setIsInSight(seen.at(-1)!.intersectionRatio >= HALF), {
      threshold: HALF,
    })
    areas.observe(area)
    return () => {
      ends.disconnect()
      areas.disconnect()
    }
  }, [])
  const show = ({ currentTarget, clientX, clientY }: MouseEvent) => {
    // With a keyboard in the way, the first press only removes it; the area has a new height then,
    // and another press scrolls.
    if (showAnswers()) return
    // Of a field that is half covered, the other half was pressed.
    if (clientY < currentTarget.firstElementChild!.getBoundingClientRect().top) {
      // The list holds everything under the pointer, including what lies beneath this button, so a
      // covered input can be found and focused.
      const field = document.elementsFromPoint(clientX, clientY).find(element => element.matches('input'))
      if (field instanceof HTMLElement) return field.focus()
    }
    const body = end.current!.parentElement!
    const { clientHeight: height } = body
    // An area of 400 pixels moves by 344 and keeps 56 in view. One of 80 would move by only 24, so
    // half of it, 40, is taken; the two are equal at 112.
    body.scrollBy({ top: Math.max(height - ROW_HEIGHT, height / 2), behavior: 'smooth' })
  }
  return (
    <>
      {isMore && isInSight && (
        <button
          type="button"
          className={styles.more}
          onMouseDown={event => event.preventDefault()}
          onClick={show}
        >
          <ChevronDown size={16} />
          More below
        </button>
      )}
      <div ref={end} className={styles.end} />
    </>
  )
}

/** In a low window, a long question scrolls. */
const scrollIntoSight = (element: Element | null) => element?.scrollIntoView({ block: 'nearest' })

interface OptionProps {
  option: PromptOption
  /** Null for an option without a box to tick. */
  isTicked: boolean | null
  /**
   * Chosen here, by a typed number or by being sent. The option's own selected flag is styled
   * apart from it.
   */
  isPicked: boolean
  disabled: boolean
  /**
   * Ticks the box or sends the answer at once; Body decides which.
   */
  onChoose(): void
}

/**
 * With a box, the button takes the role of a checkbox, so that its state is told to assistive
 * technology too. Without one it shows its number, or a dot when it has none.
 */
function Option({ option, isTicked, isPicked, disabled, onChoose }: OptionProps) {
  const { number, label, description, selected } = option
  return (
    <button
      type="button"
      {...(isTicked === null ? {} : { role: 'checkbox', 'aria-checked': isTicked })}
      className={classes(styles.option, selected && styles.isSelected, isPicked && styles.isPicked)}
      disabled={disabled}
      onClick={onChoose}
    >
      {isTicked === null ? (
        <span className={styles.number}>{number ?? '•'}</span>
      ) : (
        <span className={styles.tick}>{isTicked && <Check size={12} strokeWidth={3} />}</span>
      )}
      <span>
        {label}
        {description && <small>{description}</small>}
      </span>
    </button>
  )
}
