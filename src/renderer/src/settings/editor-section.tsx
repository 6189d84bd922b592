/*
 * Lets a person choose an editor from a list or type a command and try it. The stored
 * defaultEditor decides which of the two is drawn, so choosing the custom entry swaps the list for
 * the field, and cancelling swaps it back. The field keeps the raw text and the last trial as its
 * own state, while the trimmed command goes to the settings at each keystroke and returns as a
 * prop.
 */
import { useState } from 'react'
import type { ProgramCheck } from '../../../shared/files'
import { Button } from '../ui/button'
import { FieldNote, TextField } from '../ui/field'
import { Select } from '../ui/layers/select'
import { FieldLine, Lead, PageTitle, Setting, StatusLine } from './rows'
import type { SectionProps } from './section'

const CUSTOM = 'custom'
const CHOICES = [
  { value: 'vscode', label: 'VS Code' },
  { value: 'cursor', label: 'Cursor' },
  { value: 'antigravity', label: 'Antigravity' },
  { value: CUSTOM, label: 'Custom command...' },
]

export function EditorSection({ settings: { defaultEditor, customEditorPath = '' }, change }: SectionProps) {
  const setEditor = (defaultEditor: string) => change(copy => ({ ...copy, defaultEditor }))
  const setCommand = (customEditorPath: string) => change(copy => ({ ...copy, customEditorPath }))
  // Takes the command out of the settings altogether and goes back to the first choice, 'vscode'.
  const cancel = () =>
    change(({ customEditorPath: _, ...others }) => ({ ...others, defaultEditor: CHOICES[0]!.value }))
  return (
    <>
      <PageTitle>Default Editor</PageTitle>
      <Lead>Choose which editor to open workspace folders with</Lead>
      <Setting>
        {defaultEditor === CUSTOM ? (
          <EditorCommand command={customEditorPath} onChange={setCommand} onCancel={cancel} />
        ) : (
          <Select
            label="Default Editor"
            size="small"
            width={240}
            choices={CHOICES}
            value={defaultEditor}
            onChange={setEditor}
          />
        )}
      </Setting>
    </>
  )
}

interface EditorCommandProps {
  command: string
  onChange(command: string): void
  onCancel(): void
}

function EditorCommand({ command, onChange, onCancel }: EditorCommandProps) {
  /** As it is typed. Blanks at its ends aren't stored, but the next word may follow them. */
  const [text, setText] = useState(command)
  /** What came of the command that was tried last; nothing while that goes on. */
  const [trial, setTrial] = useState<{ command: string; answer?: ProgramCheck } | null>(null)
  // An answer counts only for the command it was given for: typing on hides it, and typing back to
  // the same command shows it again.
  const { answer } = trial?.command === command ? trial : {}
  const isTrying = trial?.command === command && !answer
  const tryOut = async () => {
    setTrial({ command })
    // A failed call is turned into a negative answer, so the button doesn't stay on "Opening...".
    const answer = await window.api.validateEditorPath(command).catch((error): ProgramCheck => {
      console.error('[Settings] The editor could not be tried:', error)
      return { valid: false, error: 'Failed to open editor' }
    })
    // Drops a late answer: if 'subl' was tried and then 'code', the answer for 'subl' finds 'code'
    // in the trial and changes nothing.
    setTrial(trial => (trial?.command === command ? { command, answer } : trial))
  }
  return (
    <>
      <FieldLine>
        <TextField
          size="small"
          aria-label="Editor command"
          placeholder="e.g., /usr/local/bin/subl or sublime"
          value={text}
          onChange={({ target }) => {
            setText(target.value)
            // After "open " the field keeps the blank while "open" is stored; showing the stored
            // value would swallow the blank before the next word.
            onChange(target.value.trim())
          }}
        />
        <Button disabled={isTrying || command === ''} onClick={tryOut}>
          {isTrying ? 'Opening...' : 'Test'}
        </Button>
        <Button kind="quiet" onClick={onCancel}>
          Cancel
        </Button>
      </FieldLine>
      {answer && (
        <StatusLine tone={answer.valid ? 'good' : 'wrong'}>
          {answer.valid ? 'Editor opened successfully!' : answer.error || 'Failed to open'}
        </StatusLine>
      )}
      <FieldNote>Enter a command (e.g., open -a "Antigravity") and click Test to verify it opens.</FieldNote>
    </>
  )
}
