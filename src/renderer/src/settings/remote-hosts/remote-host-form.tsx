/*
 * Draws the form that adds a remote host or edits one. Its fields are plain state, filled once
 * from the host or the alias; from them each render derives whether the input can be saved and
 * what the hints say. Submitting hands the input to `onSave`, and its answer either closes the
 * form or leaves it open with a message. The form never calls the main process itself, so the
 * caller decides whether a save adds or updates.
 */
import { type FormEvent, useRef, useState } from 'react'
import { remoteHostDestination } from '../../../../shared/remote/host-name'
import {
  isValidClaudeAccountName,
  type RemoteHost,
  type RemoteHostAnswer,
  type RemoteHostInput,
} from '../../../../shared/remote/hosts'
import { trimName } from '../../../../shared/text/clean-line'
import { Button } from '../../ui/button'
import { classes } from '../../ui/classes'
import { FieldNote, TextField } from '../../ui/field'
import { DialogButtons, FormRow, FormRows, turnAround } from '../../ui/layers/dialog'
import { useKeyLayer } from '../../ui/layers/keyboard'
import { Select } from '../../ui/layers/select'
import { computerWord } from '../../ui/mac'
import styles from './remote-hosts.module.css'

type AccountMode = 'none' | 'oxsw' | 'fixed'

const ACCOUNT_CHOICES: readonly { value: AccountMode; label: string }[] = [
  { value: 'none', label: "None — the host's own login" },
  { value: 'oxsw', label: `Follow oxsw on this ${computerWord}` },
  { value: 'fixed', label: 'One account' },
]

interface RemoteHostFormProps {
  /** The one that is changed; without it, one is added. */
  host?: RemoteHost
  /** Names a new one, and where it is; possibly empty. */
  alias?: string
  /**
   * May refuse in two ways: an answer that is not ok has its message shown as it stands, while a
   * rejection is logged and shown as a general failure.
   */
  onSave(input: RemoteHostInput): Promise<RemoteHostAnswer>
  /**
   * Called after a successful save as well as on Cancel and Escape, so it does not tell whether
   * something was saved.
   */
  onClose(): void
}

/**
 * The props only give the first values of the state. A later change of `host` or `alias` does not
 * reach the fields; to start afresh, the caller must mount the form anew with another key.
 */
export function RemoteHostForm({ host, alias = '', onSave, onClose }: RemoteHostFormProps) {
  // May be missing, for a new host or one without an account; the mode then starts as 'none'.
  const choice = host?.claudeAccount
  // For a new host the alias fills both the name and the target, since ssh can resolve it as a
  // target by itself.
  const [name, setName] = useState(host?.name ?? alias)
  const [target, setTarget] = useState(host?.target ?? alias)
  const [defaultCwd, setDefaultCwd] = useState(host?.defaultCwd ?? '')
  const [mode, setMode] = useState<AccountMode>(choice?.mode ?? 'none')
  const [accountText, setAccount] = useState(choice?.mode === 'fixed' ? choice.name : '')
  const [problem, setProblem] = useState<string | null>(null)
  const [isSaving, setIsSaving] = useState(false)
  const form = useRef<HTMLFormElement>(null)
  // Needs a dialog element around the form, as Tab is handed on together with that dialog. The ref
  // is read only when a key is pressed, by which time the form is mounted.
  useKeyLayer(event => {
    if (event.key === 'Tab') return turnAround(event, form.current!.closest('dialog')!)
    // An Escape during text composition belongs to the input method and must not close the form,
    // which would discard what was typed.
    if (event.key !== 'Escape' || event.isComposing) return false
    onClose()
    return true
  })

  // The field keeps the raw text so that typing is not disturbed; the check, the hint and the
  // saved input use the trimmed one.
  const account = accountText.trim()
  const destination = remoteHostDestination(target)
  // The account name counts only in the mode 'fixed'. Text left over from it does not block saving
  // once another mode is chosen.
  const isReady =
    trimName(name) !== '' && destination !== null && (mode !== 'fixed' || isValidClaudeAccountName(account))
  const save = async (event: FormEvent) => {
    event.preventDefault()
    // The submit button is disabled under the same conditions; this holds the rule for the handler
    // itself, so that a second submit during a save does not add the host twice.
    if (!isReady || isSaving) return
    setIsSaving(true)
    setProblem(null)
    try {
      // Only 'fixed' carries a name. The typed account stays in the state when the mode changes,
      // but is not sent with the others.
      const claudeAccount = mode === 'fixed' ? { mode, name: account } : { mode }
      const answer = await onSave({ name, target, defaultCwd, claudeAccount })
      // Leaves `isSaving` set on purpose of order: the form is about to go, and until then its
      // button stays disabled. Only the two failing paths reach the reset below.
      if (answer.ok) return onClose()
      setProblem(answer.message)
    } catch (error) {
      console.error('[remote] the host could not be saved:', error)
      setProblem('Could not save the host.')
    }
    setIsSaving(false)
  }

  // Ids must be unique in the page, and forms for several hosts can be open at once. The host's id
  // keeps each label tied to its own field; the form for a new host uses 'new'.
  const id = host?.id ?? 'new'
  return (
    <form ref={form} className={styles.form} onSubmit={save}>
      <FormRows>
        <FormRow label="Name" htmlFor={`${id}-name`}>
          <TextField
            id={`${id}-name`}
            autoFocus
            placeholder="Mac mini"
            value={name}
            onChange={event => setName(event.target.value)}
          />
        </FormRow>
        <FormRow label="ssh target" htmlFor={`${id}-target`}>
          <TextField
            id={`${id}-target`}
            className={styles.mono}
            placeholder="mini · dev@mini.local · dev@mini.local:2222"
            value={target}
            onChange={event => setTarget(event.target.value)}
          />
          <p className={classes(styles.hint, styles.mono, 'truncate')}>
            {target.trim() === ''
              ? 'Keys and jump hosts stay in ~/.ssh/config.'
              : destination === null
                ? 'Not an ssh target this app accepts.'
                : `ssh ${destination}`}
          </p>
        </FormRow>
        <FormRow label="Default folder" htmlFor={`${id}-folder`}>
          <TextField
            id={`${id}-folder`}
            className={styles.mono}
            placeholder="~"
            value={defaultCwd}
            onChange={event => setDefaultCwd(event.target.value)}
          />
        </FormRow>
        <FormRow label="Claude account" htmlFor={`${id}-account`}>
          <div className={styles.account}>
            <Select<AccountMode>
              id={`${id}-account`}
              label="Claude account"
              choices={ACCOUNT_CHOICES}
              value={mode}
              onChange={setMode}
            />
            {mode === 'fixed' && (
              <TextField
                className={styles.mono}
                aria-label="Account name"
                placeholder="work"
                value={accountText}
                onChange={event => setAccount(event.target.value)}
              />
            )}
          </div>
          {mode !== 'none' && (
            <p className={styles.hint}>
              {mode === 'oxsw'
                ? `A new session uses the account ostrel has active on this ${computerWord} when it starts — its token file token-<alias> on the host. Open sessions keep theirs.`
                : `New sessions use ~/.config/orvane-tokens/token-${account || '<name>'} on the host.`}
            </p>
          )}
        </FormRow>
      </FormRows>
      <DialogButtons note={problem && <FieldNote isProblem>{problem}</FieldNote>}>
        <Button onClick={onClose}>Cancel</Button>
        <Button type="submit" kind="primary" disabled={!isReady || isSaving}>
          {host ? 'Save' : 'Add host'}
        </Button>
      </DialogButtons>
    </form>
  )
}
