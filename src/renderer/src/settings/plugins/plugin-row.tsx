/*
 * Draws one installed plugin with its state, its notes and its log, and sends the person's changes
 * to the main process through window.api. Switching, restarting and removing go through act, which
 * only speaks up on failure; what the row shows otherwise comes from the plugin prop. An update
 * check takes another path: its promise goes to onPreview, which deals with a found update, while
 * the row words the other outcomes. The log fold is keyed by state, so it is mounted anew when the
 * state changes and opens by itself after a crash.
 */
import { Puzzle } from 'lucide-react'
import { useState } from 'react'
import type { PluginUpdateAnswer } from '../../../../shared/plugins/install'
import type { PluginOverviewRow, PluginState } from '../../../../shared/plugins/plugins'
import { Button } from '../../ui/button'
import { Switch } from '../../ui/choices'
import { Chip, type ChipTone } from '../../ui/marks/labels'
import { SureButton } from '../../ui/sure-button'
import { Entry } from '../entry'
import { Fold } from './fold'
import { sourceLine } from './plugin-words'
import styles from './plugins.module.css'

/**
 * The Record type demands an entry for each PluginState, so a new state does not compile until it
 * has a label here.
 */
const STATES: Readonly<Record<PluginState, { label: string; tone?: ChipTone }>> = {
  off: { label: 'Off' },
  running: { label: 'Running', tone: 'good' },
  ready: { label: 'On', tone: 'good' },
  crashed: { label: 'Stopped', tone: 'bad' },
  incompatible: { label: 'Needs another version', tone: 'careful' },
  broken: { label: 'Cannot load', tone: 'bad' },
}

/**
 * Counted from the end: of 100 lines the last 40 are shown, and a shorter log is shown whole.
 */
const LOG_LINES_SHOWN = 40

interface PluginRowProps {
  plugin: PluginOverviewRow
  /** Plugins run at all. */
  globalOn: boolean
  /** Takes what is found when the person looks for an update. */
  onPreview(answer: Promise<PluginUpdateAnswer>): void
}

export function PluginRow({ plugin, globalOn, onPreview }: PluginRowProps) {
  // enabled is what the person has chosen and moves the switch; state is what became of it and
  // fills the chip. The two can differ, as with a plugin that is on but has crashed.
  const { id, name, version, state, source, description, network, reason, log, enabled } = plugin
  const [note, setNote] = useState<string | null>(null)
  // A folder plugin gets no update check. Restarting is how changes to its folder are picked up,
  // and removing it leaves the folder alone.
  const isFolder = source.kind === 'folder'
  // Takes the promise of a call already begun and catches its failure, so the handlers need no
  // catch of their own. Success sets no note.
  const act = (done: Promise<unknown>) =>
    done.catch(error => {
      console.error(`[plugins] ${id} could not be changed:`, error)
      setNote(`That failed: ${error.message}`)
    })
  const checkForUpdate = async () => {
    // This text is also the flag that disables the update button, which compares the note with it.
    // Change both together, or the button stays usable during a check.
    setNote('Checking…')
    // The catch comes before the promise is shared, so onPreview and the await below both receive
    // a refused answer instead of a rejection.
    const answer = window.api
      .checkPluginUpdate(id)
      .catch(({ message }: Error) => ({ status: 'refused', message }) as const)
    // Handed over while still pending, so the receiver can show that something is loading from the
    // start.
    onPreview(answer)
    // Replaces "Checking…" in each case; for a found update noteOf gives null, which clears the
    // note and enables the button again.
    setNote(noteOf(await answer))
  }
  return (
    <Entry
      icon={<Puzzle size={16} />}
      name={name}
      beside={
        <>
          {version && <span className={styles.faint}>{version}</span>}
          <Chip tone={STATES[state].tone}>{STATES[state].label}</Chip>
        </>
      }
      control={
        <Switch
          aria-label={`${name} on`}
          checked={enabled}
          onChange={isOn => act(window.api.setPluginEnabled(id, isOn))}
        />
      }
      buttons={
        <>
          <Button
            kind="quiet"
            size="small"
            title={`Stop and start it again${isFolder ? ' — picks up changes to its folder' : ''}`}
            disabled={!globalOn || !enabled}
            onClick={() => act(window.api.restartPlugin(id))}
          >
            Restart
          </Button>
          {!isFolder && (
            <Button kind="quiet" size="small" disabled={note === 'Checking…'} onClick={checkForUpdate}>
              Check for update
            </Button>
          )}
          <SureButton
            kind="quiet"
            title={isFolder ? 'Remove from the list — the folder stays' : 'Remove it and its copy'}
            question="Remove?"
            onSure={() => act(window.api.removePlugin(id))}
          >
            Remove
          </SureButton>
        </>
      }
    >
      <code className={`truncate ${styles.faint}`} title={sourceLine(source)}>
        {sourceLine(source)}
      </code>
      {description && <span>{description}</span>}
      {network.length > 0 && <span className={styles.careful}>Data goes to: {network.join(', ')}</span>}
      {reason && <span className={styles.bad}>{reason}</span>}
      {note && <span role="status">{note}</span>}
      {log.length > 0 && (
        <Fold key={state} startsOpen={state === 'crashed'} head="Log">
          <pre className={styles.log}>{log.slice(-LOG_LINES_SHOWN).join('\n')}</pre>
        </Fold>
      )}
    </Entry>
  )
}

function noteOf(answer: PluginUpdateAnswer): string | null {
  if (answer.status === 'up_to_date') return 'Up to date'
  return answer.status === 'refused' ? answer.message : null
}
