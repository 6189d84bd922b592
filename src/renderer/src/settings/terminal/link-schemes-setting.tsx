/*
 * Shows which link schemes are allowed in terminals and lets the user add or remove their own. The
 * typed text and its problem are kept here, while the list belongs to the caller and comes back
 * through the props. Adding and removing both start from the cleaned list and hand over a whole
 * new one.
 */
import { Lock, Plus } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import {
  BUILTIN_LINK_PROTOCOLS,
  normalizeLinkScheme,
  sanitizeLinkSchemes,
} from '../../../../shared/link-schemes'
import { Button } from '../../ui/button'
import { FieldNote, TextField } from '../../ui/field'
import { ChipEntry, Chips } from '../chips'
import { BlockTitle, FieldLine, GroupName, Lead } from '../rows'
import styles from './terminal-section.module.css'

/**
 * Cuts off the last character, as "https:" becomes "https", because the chips put :// behind each
 * scheme.
 */
const BUILTIN_SCHEMES = BUILTIN_LINK_PROTOCOLS.map(protocol => protocol.slice(0, -1))

interface LinkSchemesSettingProps {
  schemes: readonly string[] | undefined
  /**
   * Gets the complete list that is to be stored, not just the scheme that changed.
   */
  onChange(schemes: string[]): void
}

/** Which links in terminals may open other applications. */
export function LinkSchemesSetting({ schemes, onChange }: LinkSchemesSettingProps) {
  const [typed, setTyped] = useState('')
  const [problem, setProblem] = useState<string | null>(null)
  // Shown, checked against and saved from, so the next change also stores the cleaned form.
  const own = sanitizeLinkSchemes(schemes)
  const add = () => {
    // Gets the user's own schemes along with the text, and answers with either an error or the
    // scheme to store.
    const reading = normalizeLinkScheme(typed, own)
    // The typed text stays in the field, so that it can be corrected.
    if ('error' in reading) return setProblem(reading.error)
    // Stores the scheme as it was normalized, which need not be what was typed.
    onChange([...own, reading.scheme])
    setTyped('')
    setProblem(null)
  }
  const addByEnter = (event: KeyboardEvent) => {
    // While an input method is composing, Enter confirms its characters and must not add half a
    // word.
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
    // Keeps the browser from acting on Enter too, such as by submitting a form around the field.
    event.preventDefault()
    add()
  }
  return (
    <>
      <BlockTitle>App Links in Terminal</BlockTitle>
      <Lead>
        Let links like <code>obsidian://open?path=…</code> open their app on click.
      </Lead>
      <FieldLine>
        <TextField
          size="small"
          aria-label="Scheme"
          aria-invalid={problem !== null}
          placeholder="e.g. obsidian"
          value={typed}
          onChange={({ target }) => {
            setTyped(target.value)
            // The problem was about the former text.
            setProblem(null)
          }}
          onKeyDown={addByEnter}
        />
        <Button icon={<Plus size={14} />} onClick={add}>
          Add
        </Button>
      </FieldLine>
      {problem && <FieldNote isProblem>{problem}</FieldNote>}
      <GroupName>Always allowed</GroupName>
      <Chips>
        {BUILTIN_SCHEMES.map(scheme => (
          <ChipEntry key={scheme} isCode icon={<Lock size={12} />} title="Built in — can't be removed">
            {scheme}://
          </ChipEntry>
        ))}
      </Chips>
      <GroupName>Added by you</GroupName>
      {own.length === 0 ? (
        <FieldNote>None yet</FieldNote>
      ) : (
        <Chips>
          {own.map(scheme => (
            <ChipEntry
              key={scheme}
              isCode
              removeTitle={`Remove ${scheme}`}
              onRemove={() => onChange(own.filter(other => other !== scheme))}
            >
              {scheme}://
            </ChipEntry>
          ))}
        </Chips>
      )}
      <p className={styles.warning}>
        Terminal output can't be trusted — an agent can print any link, including text from a file it read.
        Add only apps whose links just open things.
      </p>
    </>
  )
}
