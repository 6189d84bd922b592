/*
 * Draws the general page of the settings from the settings it is given and keeps no state itself.
 * Each field hands `change` a function that makes a new copy with one value replaced, and the new
 * value comes back through the props. The welcome screen goes another way: it is stored at once
 * with `saveWith`, and opens after that. The two status commands share one helper that turns blank
 * text into undefined.
 */
import { showWelcome } from '../first-run/welcome'
import { Button } from '../ui/button'
import { TextField } from '../ui/field'
import { Select } from '../ui/layers/select'
import { FeedbackModeSetting } from './feedback-mode-setting'
import { BlockTitle, FieldLine, PageTitle, Setting } from './rows'
import type { SectionProps } from './section'

const THEMES = [
  { value: 'dark', label: 'Dark' },
  { value: 'light', label: 'Light (not ready yet)', disabled: true },
]

/**
 * The functions given to `change` spread the copy they receive, not the `settings` of this render,
 * so a change made in between isn't overwritten by older values.
 */
export function GeneralSection({ settings, change, saveWith }: SectionProps) {
  const showAgain = async () => {
    // The order matters: the flag is stored first, and the welcome screen opens only when
    // `saveWith` answers with something truthy. After a save that didn't work the settings stay in
    // front.
    if (await saveWith(settings => ({ ...settings, hasCompletedOnboarding: false }))) showWelcome()
  }
  return (
    <>
      <PageTitle>General</PageTitle>
      <BlockTitle>Appearance</BlockTitle>
      <Setting
        name="Theme"
        note="Only the dark theme is ready."
        control={
          <Select
            label="Theme"
            size="small"
            width={168}
            choices={THEMES}
            value="dark"
            onChange={theme => change(copy => ({ ...copy, theme }))}
          />
        }
      />
      <BlockTitle>Feedback</BlockTitle>
      <Setting
        name="Feedback Email"
        note="Email address to receive issue reports from users"
        control={
          <TextField
            type="email"
            size="small"
            style={{ width: 208 }}
            aria-label="Feedback Email"
            placeholder="support@example.com"
            value={settings.feedbackEmail ?? ''}
            onChange={({ target }) => change(copy => ({ ...copy, feedbackEmail: target.value }))}
          />
        }
      />
      <FeedbackModeSetting />
      <BlockTitle>Onboarding</BlockTitle>
      <Setting
        name="Show Welcome Screen"
        note="Display the setup guide on next launch"
        control={
          <Button size="small" onClick={showAgain}>
            Show Again
          </Button>
        }
      />
      <StatusCommandSetting
        command={settings.statusCommand}
        onChange={statusCommand => change(copy => ({ ...copy, statusCommand }))}
        actionCommand={settings.statusActionCommand}
        onActionChange={statusActionCommand => change(copy => ({ ...copy, statusActionCommand }))}
      />
    </>
  )
}

/**
 * Undefined stands for no command, in both directions: the fields show it as an empty text, and
 * blank input is handed back as undefined.
 */
interface StatusCommandSettingProps {
  command?: string
  onChange(command?: string): void
  actionCommand?: string
  onActionChange(command?: string): void
}

/**
 * Both fields are controlled from above, so a keystroke shows only once the caller has taken it
 * over and drawn again.
 */
const StatusCommandSetting = ({
  command,
  onChange,
  actionCommand,
  onActionChange,
}: StatusCommandSettingProps) => (
  <>
    <BlockTitle>Status Command</BlockTitle>
    <Setting
      note={
        <>
          Show your machine's work queues and locks in the System Monitor. The command runs in your login
          shell each time the monitor opens (never in the background) and must print a status report as JSON —{' '}
          <code>{'{ "version": 1, "sources": [...] }'}</code>. Leave it empty to hide the section.
        </>
      }
    >
      <FieldLine>
        <TextField
          size="small"
          aria-label="Status command"
          placeholder="queues status --json"
          value={command ?? ''}
          onChange={({ target }) => onChange(textOrNothing(target.value))}
        />
      </FieldLine>
    </Setting>
    <Setting
      note={
        <>
          Action command (optional). Lets the Control API (<code>POST /v1/queues/…</code>) act on a queue row
          — only on rows whose report offers that action right now. The queue, row and action names are added
          as three separate arguments. Leave it empty to keep every queue read only.
        </>
      }
    >
      <FieldLine>
        <TextField
          size="small"
          aria-label="Action command"
          placeholder="queues act"
          value={actionCommand ?? ''}
          onChange={({ target }) => onActionChange(textOrNothing(target.value))}
        />
      </FieldLine>
    </Setting>
  </>
)

/**
 * Only the test is trimmed, not the result: '   ' gives undefined, while 'queues ' keeps its
 * space. If the result were trimmed, the space after a word would vanish as it is typed, and a
 * second word could not be begun.
 */
const textOrNothing = (text: string) => (text.trim() === '' ? undefined : text)
