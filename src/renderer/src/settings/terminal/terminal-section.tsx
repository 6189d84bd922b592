/*
 * Puts together the page of terminal settings: shell, font, hover preview, file links and app
 * links. Nothing is kept here; values come from the settings, and each change is handed over as a
 * function that copies them with one part replaced. Settings that were never stored get their
 * defaults while rendering: the preview is off, file links are on.
 */
import { Select } from '../../ui/layers/select'
import { isMac } from '../../ui/mac'
import { Key } from '../../ui/marks/labels'
import { BlockTitle, Lead, PageTitle, Setting, SwitchSetting, Tip, Under } from '../rows'
import type { SectionProps } from '../section'
import { FontSetting } from './font-setting'
import { LinkSchemesSetting } from './link-schemes-setting'
import { ShellSetting } from './shell-setting'

/**
 * The values are texts for the list, while the setting holds a number, so it is converted both
 * ways.
 */
const PREVIEW_LINES = ['3', '5', '7', '10'].map(value => ({ value, label: `${value} lines` }))
/**
 * Used for showing as well as for storing, so both agree on a line count that was never chosen.
 */
const DEFAULT_PREVIEW_LINES = 5
/**
 * Only names the keys in the tip below; nothing here listens for them.
 */
const ZOOM_KEYS = isMac ? ['⌘+', '⌘-', '⌘0'] : ['Ctrl +', 'Ctrl -', 'Ctrl 0']

export function TerminalSection(props: SectionProps) {
  const { settings, change } = props
  const { enabled = false, lineCount = DEFAULT_PREVIEW_LINES } = settings.terminalPreview ?? {}
  // Later parts win: defaults, then what is stored, then the change. With nothing stored,
  // switching on gives enabled true and 5 lines; choosing 10 afterwards keeps it enabled.
  // Switching off hides the line count but keeps it for the next time.
  const changePreview = (part: { enabled?: boolean; lineCount?: number }) =>
    change(copy => ({
      ...copy,
      terminalPreview: { enabled: false, lineCount: DEFAULT_PREVIEW_LINES, ...copy.terminalPreview, ...part },
    }))
  // Relies on the order in ZOOM_KEYS.
  const [larger, smaller, reset] = ZOOM_KEYS
  return (
    <>
      <PageTitle>Terminal Configuration</PageTitle>
      <ShellSetting {...props} />
      <FontSetting {...props} />

      <BlockTitle>Terminal Preview</BlockTitle>
      <SwitchSetting
        name="Show Preview on Hover"
        note="Show last few lines when hovering over sessions"
        checked={enabled}
        onChange={enabled => changePreview({ enabled })}
      />
      {enabled && (
        <Under>
          <Setting
            name="Preview Lines"
            control={
              <Select
                label="Preview Lines"
                size="small"
                width={104}
                choices={PREVIEW_LINES}
                value={String(lineCount)}
                onChange={lines => changePreview({ lineCount: Number(lines) })}
              />
            }
          />
        </Under>
      )}

      <BlockTitle>File Links in Terminal</BlockTitle>
      <Lead>Underline file paths in terminal output so they can be opened in your editor</Lead>
      <SwitchSetting
        name={`Open File Paths on ${isMac ? '⌘' : 'Ctrl'}-Click`}
        note="Off means terminal output is never scanned for file paths, and no click can pull the editor in front of this window"
        checked={settings.terminalFileLinks ?? true}
        onChange={terminalFileLinks => change(copy => ({ ...copy, terminalFileLinks }))}
      />

      <LinkSchemesSetting
        schemes={settings.terminalLinkSchemes}
        onChange={terminalLinkSchemes => change(copy => ({ ...copy, terminalLinkSchemes }))}
      />
      <Tip>
        Use <Key>{larger}</Key> / <Key>{smaller}</Key> to adjust terminal font size, <Key>{reset}</Key> to
        reset
      </Tip>
      <Tip>If the screen freezes, please press Enter</Tip>
    </>
  )
}
