/*
 * Lets the terminal font be picked from a list or typed by name. The stored setting tells three
 * cases apart: undefined is the default font, an empty text means that a custom font was asked for
 * but not yet named, and other texts are font names. A name that isn't in the list brings up the
 * text field.
 */
import { useState } from 'react'
import { TextField } from '../../ui/field'
import { Select } from '../../ui/layers/select'
import { Setting, Tip } from '../rows'
import type { SectionProps } from '../section'
import styles from './terminal-section.module.css'

/**
 * Marks the list's last entry and isn't stored by picking it: that stores an empty text instead.
 */
const CUSTOM = 'custom'
/**
 * The default's empty value is stored as undefined. As it equals the empty text of an unnamed
 * custom font, isCustom has to check for that text separately.
 */
const FONTS = [
  { value: '', label: 'Default (Menlo, Monaco)' },
  { value: 'MesloLGS NF', label: 'MesloLGS NF (Powerlevel10k)' },
  ...[
    'MesloLGM Nerd Font',
    'FiraCode Nerd Font',
    'JetBrainsMono Nerd Font',
    'Hack Nerd Font',
    'SauceCodePro Nerd Font',
    'UbuntuMono Nerd Font',
    'D2Coding',
  ].map(font => ({ value: font, label: font })),
]
/**
 * The custom entry stays out of FONTS, which isCustom searches for known names.
 */
const CHOICES = [...FONTS, { value: CUSTOM, label: 'Custom font...' }]
const FONT_PAGE = 'github.com/romkatv/powerlevel10k#fonts'

export function FontSetting({ settings: { terminalFontFamily: font }, change }: SectionProps) {
  /** What is typed may be one of the list's names for a moment. */
  const [isTyping, setIsTyping] = useState(false)
  // An empty text, unlike none, asks for a name.
  const isCustom =
    font !== undefined && (isTyping || font === '' || !FONTS.some(({ value }) => value === font))
  // Undefined brings back the default font.
  const setFont = (terminalFontFamily?: string) => change(copy => ({ ...copy, terminalFontFamily }))
  return (
    <>
      <Setting
        name="Terminal Font"
        note="Select a Nerd Font for Powerlevel10k or Oh My Zsh themes with icons"
        control={
          <Select
            label="Terminal Font"
            size="small"
            width={208}
            choices={CHOICES}
            value={isCustom ? CUSTOM : (font ?? '')}
            onChange={font => setFont(font === CUSTOM ? '' : font || undefined)}
          />
        }
      >
        {isCustom && (
          <TextField
            size="small"
            className={styles.font}
            aria-label="Custom font"
            placeholder="Enter font name (e.g., 'Cascadia Code NF')"
            value={font}
            // It was just asked for.
            autoFocus={font === ''}
            onFocus={() => setIsTyping(true)}
            onBlur={() => setIsTyping(false)}
            onChange={({ target }) => setFont(target.value || undefined)}
          />
        )}
      </Setting>
      <Tip>Install a Nerd Font first. For Powerlevel10k, download MesloLGS NF from {FONT_PAGE}</Tip>
    </>
  )
}
