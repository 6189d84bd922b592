/*
 * Sets the shell for new terminals, either from a list of usual ones or as a typed path that can
 * be verified. Which of the two is shown is kept as state, apart from the setting itself. Typing
 * stores the path at once; verifying only reports what was found and blocks nothing.
 */
import { useState } from 'react'
import type { ProgramCheck } from '../../../../shared/files'
import { Button } from '../../ui/button'
import { TextField } from '../../ui/field'
import { Select } from '../../ui/layers/select'
import { FieldLine, Setting, StatusLine } from '../rows'
import type { SectionProps } from '../section'
import styles from './terminal-section.module.css'

const STANDARD_SHELLS = ['zsh', 'bash', 'fish', 'sh', '/bin/zsh', '/bin/bash']
/**
 * Only switches to the text field and isn't stored by picking it.
 */
const CUSTOM = 'custom'
const CHOICES = [
  ...STANDARD_SHELLS.map(shell => ({ value: shell, label: shell })),
  { value: CUSTOM, label: 'Custom path...' },
]
const NOTE = 'Shell used for new terminal sessions. Changes apply to new terminals only.'

export function ShellSetting({ settings: { defaultShell }, change }: SectionProps) {
  // Decided by the setting on the first render only. Typing "bash" into the field later therefore
  // doesn't swap it for the list in the middle of a word.
  const [isCustom, setIsCustom] = useState(!STANDARD_SHELLS.includes(defaultShell))
  const setShell = (defaultShell: string) => change(copy => ({ ...copy, defaultShell }))
  if (!isCustom) {
    return (
      <Setting
        name="Default Shell"
        note={NOTE}
        control={
          <Select
            label="Default Shell"
            size="small"
            width={208}
            choices={CHOICES}
            value={defaultShell}
            onChange={shell => (shell === CUSTOM ? setIsCustom(true) : setShell(shell))}
          />
        }
      />
    )
  }
  // Both steps are needed: the list has no entry for a custom path, so a shell that it knows has
  // to be stored.
  const goBack = () => {
    setIsCustom(false)
    setShell('zsh')
  }
  return (
    <Setting name="Default Shell" note={NOTE}>
      <CustomShell shell={defaultShell} onChange={setShell} />
      <Button kind="quiet" size="small" className={styles.back} onClick={goBack}>
        ← Back to preset options
      </Button>
    </Setting>
  )
}

function CustomShell({ shell, onChange }: { shell: string; onChange(shell: string): void }) {
  /** What is known of the shell that was last looked for; nothing while that goes on. */
  const [check, setCheck] = useState<{ shell: string; answer?: ProgramCheck } | null>(null)
  // An answer counts only for the text it was asked about. After "/bin/fish" was verified, typing
  // "/bin/fis" hides the result, and completing the name again brings it back.
  const { answer } = check?.shell === shell ? check : {}
  const isChecking = check?.shell === shell && !answer
  const verify = async () => {
    // An entry without an answer means that the check is going on.
    setCheck({ shell })
    // A failed call becomes an answer as well, or the button would stay at "Checking...".
    const answer = await window.api.validateShellPath(shell).catch((error): ProgramCheck => {
      console.error('[Settings] The shell could not be checked:', error)
      return { valid: false, error: 'Failed to validate' }
    })
    // Drops an answer that comes late: if another shell has been asked about since, that check
    // stays as it is.
    setCheck(check => (check?.shell === shell ? { shell, answer } : check))
  }
  return (
    <>
      <FieldLine>
        <TextField
          size="small"
          aria-label="Default Shell"
          placeholder="/usr/local/bin/fish"
          value={shell}
          onChange={({ target }) => onChange(target.value)}
        />
        <Button disabled={isChecking} onClick={verify}>
          {isChecking ? 'Checking...' : 'Verify'}
        </Button>
      </FieldLine>
      {answer && (
        <StatusLine tone={answer.valid ? 'good' : 'wrong'}>
          {answer.valid ? `Found: ${answer.resolvedPath}` : answer.error || 'Invalid path'}
        </StatusLine>
      )}
    </>
  )
}
