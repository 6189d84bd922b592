/*
 * Shows the two dictation switches and the buttons that open or delete what was kept. The switches
 * only report through onChange and are drawn from the props, while the buttons call the app
 * directly and put their outcome into one shared note. Turning the log off turns the audio off in
 * the same change, so audio doesn't return by itself when the log is turned on again.
 */
import { useState } from 'react'
import { Button } from '../../ui/button'
import { FieldNote } from '../../ui/field'
import { computerWord } from '../../ui/mac'
import { SureButton } from '../../ui/sure-button'
import { SwitchSetting, Under } from '../rows'
import styles from './dictation-log-settings.module.css'

/**
 * Four seconds, handed to the delete button as the time for its second click.
 */
const CONFIRM_MS = 4000

interface DictationLogSettingsProps {
  logOn: boolean
  audioOn: boolean
  onChange(change: { dictationLog?: boolean; dictationLogAudio?: boolean }): void
}

/** What is kept of dictation. The buttons act at once, whatever becomes of the other settings. */
export function DictationLogSettings({ logOn, audioOn, onChange }: DictationLogSettingsProps) {
  // Null shows nothing. Asking to delete clears it, so an old outcome doesn't stand beside the new
  // question.
  const [note, setNote] = useState<string | null>(null)
  const open = async () => {
    // A rejected call becomes its message, so answers and failures take the same path below.
    const answer = await window.api.openDictationLogFolder().catch(error => (error as Error).message)
    // 'opened' maps to null and clears an earlier note, since the folder itself is the answer.
    const notes: Record<string, string | null> = { opened: null, missing: 'Nothing kept yet.' }
    // A text that isn't listed is shown as the reason: 'disk error' gives "Could not open the
    // folder: disk error".
    setNote(answer in notes ? notes[answer]! : `Could not open the folder: ${answer}`)
  }
  const deleteAll = async () => {
    try {
      await window.api.deleteDictationLog()
      setNote('Deleted the dictation log.')
    } catch (error) {
      console.error('[Settings] The dictation log was not deleted:', error)
      setNote(`Could not delete the dictation log: ${(error as Error).message}`)
    }
  }
  return (
    <>
      <SwitchSetting
        name="Keep dictation log"
        note={`Keeps what dictation heard next to the message you sent, to make dictation better later. On this ${computerWord} only — never in a feedback report, on a phone or through the Control API. Kept 30 days.`}
        checked={logOn}
        onChange={isOn =>
          onChange(isOn ? { dictationLog: true } : { dictationLog: false, dictationLogAudio: false })
        }
      />
      <Under>
        <SwitchSetting
          name="Also keep audio"
          note="The sound of each dictation as a WAV file. Kept 7 days. Needs the log on."
          size="small"
          isOff={!logOn}
          disabled={!logOn}
          checked={audioOn}
          onChange={isOn => onChange({ dictationLogAudio: isOn })}
        />
        <div className={styles.buttons}>
          <Button size="small" onClick={open}>
            Open log folder
          </Button>
          <SureButton
            question="Click again to delete all"
            withinMs={CONFIRM_MS}
            onAsk={() => setNote(null)}
            onSure={deleteAll}
          >
            Delete all
          </SureButton>
          {note && (
            <span role="status">
              <FieldNote>{note}</FieldNote>
            </span>
          )}
        </div>
      </Under>
    </>
  )
}
