/*
 * Draws the settings page for the sidebar and the header: the font size, a row of switches, the
 * buttons of the header and the home folder. It keeps no settings itself; each control reads the
 * copy it is given and sends an edit function through change, so nothing here is stored until the
 * dialog saves. Plain switches share one table of defaults and one helper, while header buttons
 * ask the header-buttons model for their state. The only state of its own is the answer to whether
 * the home folder exists, which serves just for a notice.
 */
import {
  Bot,
  CornerLeftUp,
  FileDiff,
  GitBranch,
  House,
  ListChecks,
  type LucideIcon,
  Monitor,
  Puzzle,
  Repeat,
  Search,
  SquareTerminal,
  Waypoints,
} from 'lucide-react'
import { useEffect, useState } from 'react'
import type { AppSettings } from '../../../shared/records/settings'
import {
  HEADER_BUTTONS,
  type HeaderButtonId,
  headerButtonShown,
  pluginHeaderButtonShown,
  withHeaderButton,
  withPluginHeaderButton,
} from '../model/header-buttons'
import { isUp, usePlugins } from '../model/plugins/plugins'
import { platformShortcuts, type ShortcutAction } from '../shortcuts/bindings'
import { formatBinding } from '../shortcuts/format'
import { Button } from '../ui/button'
import { FieldNote } from '../ui/field'
import { isMac } from '../ui/mac'
import { FolderField } from './folder-field'
import { NumberField } from './number-field'
import { BlockTitle, GroupName, Lead, PageTitle, Setting, SwitchSetting, Under } from './rows'
import type { SectionProps } from './section'
import styles from './sidebar-section.module.css'

/**
 * The texts built with this at the top level are made once, when the module loads, and not again
 * with each drawing.
 */
const keysOf = (action: ShortcutAction) => formatBinding(platformShortcuts()[action])

/**
 * Continues the note on session tabs after a semicolon, so it has to read on from there. On a Mac
 * the keys are written out, with the characters that Shift makes of them added in brackets.
 */
const TAB_KEYS = isMac
  ? '⌘W still ends it. ⌘⇧. and ⌘⇧, (⌘> ⌘<) move between tabs.'
  : `${keysOf('closeSession')} still ends it. ${keysOf('nextTab')} and ${keysOf('prevTab')} move between tabs.`

/** What hidden buttons open can also be opened by their keys. */
const HEADER_BUTTON_KEYS = [
  `Checklists ${keysOf('toggleChecklists')}`,
  `Related ${keysOf('toggleRelated')}`,
  'Search Files',
  `Terminal / Chat ${keysOf('toggleChatView')}`,
]

const HEADER_BUTTONS_NOTE = `The buttons on the right of the header. Off only hides a button: one with a shortcut (${HEADER_BUTTON_KEYS.join(', ')}) still opens with it. Settings always stays.`

/** On or off, with what counts while nobody has chosen. */
const DEFAULTS = {
  showSessionCount: false,
  showWorktrees: true,
  showHomeWorkspace: true,
  showPlayground: true,
  showSessionTabs: true,
  previewSessionTabs: true,
  showSessionTree: true,
  showSessionStatus: false,
  markUnseenDone: true,
  statusSummary: true,
  summarizeCollapsedBranches: true,
} satisfies Partial<Record<keyof AppSettings, boolean>>

/**
 * Taken from the table, so a switch can't be drawn for a key that has no default there. The table
 * in turn accepts only names of settings.
 */
type SwitchKey = keyof typeof DEFAULTS

/**
 * Only a missing value falls back to the default; a stored false must count as a choice. With
 * nothing stored showWorktrees is on, and with false it is off, where a plain "or" would turn it
 * on again.
 */
const isOn = (settings: AppSettings, key: SwitchKey) =>
  (settings[key] as boolean | undefined) ?? DEFAULTS[key]

/**
 * Has to lie within the 10 to 18 that the field allows.
 */
const DEFAULT_FONT_SIZE = 14

export function SidebarSection({ settings, change }: SectionProps) {
  // Gives just the state and the handler of a switch, so the row's own props, such as disabled,
  // aren't overridden when this is spread after them. Disabling the preview tabs leaves their
  // stored choice as it was, and it shows again once session tabs are back on.
  const switchFor = (key: SwitchKey) => ({
    checked: isOn(settings, key),
    // The new value comes from the copy being edited, not from the one last drawn, so two quick
    // presses cancel each other. The first press writes an explicit value: showWorktrees, not
    // stored and thus on, becomes false.
    onChange: () => change(copy => ({ ...copy, [key]: !isOn(copy, key) })),
  })
  return (
    <>
      <PageTitle>Sidebar</PageTitle>
      <Lead>What the sidebar and header show</Lead>
      <Setting
        name="Sidebar Font Size"
        note="Adjust the font size for workspace and session names in the sidebar"
        control={
          <NumberField
            label="Sidebar Font Size"
            value={settings.fontSize}
            min={10}
            max={18}
            fallback={DEFAULT_FONT_SIZE}
            onChange={fontSize => change(copy => ({ ...copy, fontSize }))}
          />
        }
      />
      <SwitchSetting
        name="Show Session Count"
        note="Display the number of open sessions next to workspace names"
        {...switchFor('showSessionCount')}
      />
      <SwitchSetting
        name="Show Worktrees"
        note="Off hides worktree workspaces and their menu entries, and skips the worktree scan on startup. Running sessions are left alone."
        {...switchFor('showWorktrees')}
      />

      <BlockTitle icon={<House size={16} />}>Home Workspace</BlockTitle>
      <Lead>Configure the home workspace that appears at the top of the sidebar</Lead>
      <SwitchSetting
        name="Show Home Workspace"
        note="Display home directory as a workspace in the sidebar. Off hides it; running sessions are left alone."
        {...switchFor('showHomeWorkspace')}
      />
      <SwitchSetting
        name="Show Playground"
        note="Off hides the Playground section at the bottom of the sidebar. Running sessions are left alone."
        {...switchFor('showPlayground')}
      />
      <SwitchSetting
        name="Show Session Tabs"
        note={`A tab row at the top for the sessions you open, apart from the sidebar. Closing a tab keeps the session; ${TAB_KEYS}`}
        {...switchFor('showSessionTabs')}
      />
      <SwitchSetting
        name="Open Sessions as Preview Tabs"
        note={
          <>
            A session you open gets an <i>italic</i> tab that the next one replaces, so walking through
            sessions leaves one tab. Typing in it does not keep it — drag it, rename it or right-click › Keep
            Open; right-click › Unpin turns a kept tab back. Off: every session you open keeps a tab.
          </>
        }
        isOff={!isOn(settings, 'showSessionTabs')}
        disabled={!isOn(settings, 'showSessionTabs')}
        {...switchFor('previewSessionTabs')}
      />
      <SwitchSetting
        name="Show Session Tree"
        note="Offers a Tree layout in the sidebar's All sessions view: each session under the session that opened it. Off shows the list only."
        {...switchFor('showSessionTree')}
      />
      <HeaderButtonsSetting settings={settings} change={change} />

      <SwitchSetting
        name="Show Session Status"
        note="A dot on sidebar session rows: blue while an agent is working, yellow when it is waiting for you (hover for the question). Read from each terminal's screen — no hooks, no files. While on, it replaces the status badges from Agents > Session Monitoring."
        {...switchFor('showSessionStatus')}
      />
      <Under
        isOff={!isOn(settings, 'showSessionStatus')}
        title={isOn(settings, 'showSessionStatus') ? undefined : 'Turn on Show Session Status to use these'}
      >
        <SwitchSetting
          name="Mark finished sessions you have not seen"
          note="A green dot in the sidebar until you open the session — the Board always shows it"
          size="small"
          {...switchFor('markUnseenDone')}
        />
        <SwitchSetting
          name="Status summary"
          note="Counts above the list: waiting · error · done — click one to filter"
          size="small"
          {...switchFor('statusSummary')}
        />
        <SwitchSetting
          name="Summarize collapsed branches"
          note="A folded lead shows what is inside: +4 · 1 waiting"
          size="small"
          {...switchFor('summarizeCollapsedBranches')}
        />
      </Under>
      {isOn(settings, 'showHomeWorkspace') && <HomePathSetting settings={settings} change={change} />}
    </>
  )
}

/**
 * The parts below need only these two, and hand their edits to the same copy as the page.
 */
type PartProps = Pick<SectionProps, 'settings' | 'change'>

/**
 * Every button id needs an icon here, so a new id in the model doesn't compile until it has one.
 */
const HEADER_BUTTON_ICONS: Readonly<Record<HeaderButtonId, LucideIcon>> = {
  aiBadge: Bot,
  viewToggle: SquareTerminal,
  checklists: ListChecks,
  parentSession: CornerLeftUp,
  related: Waypoints,
  searchFiles: Search,
  sourceControl: GitBranch,
  reviewDiff: FileDiff,
  loop: Repeat,
  plugins: Puzzle,
  systemMonitor: Monitor,
}

/**
 * Partial, unlike the icons: a button without a note just gets an empty space after its label.
 */
const HEADER_BUTTON_NOTES: Partial<Record<HeaderButtonId, string>> = {
  aiBadge: '— off by default; the sidebar row keeps its mark',
  sourceControl: "— also the split panes' Git button",
}

const HeaderButtonsSetting = ({ settings, change }: PartProps) => (
  <>
    <Setting name="Header buttons" note={HEADER_BUTTONS_NOTE} />
    <Under isList>
      {HEADER_BUTTONS.map(({ id, label }) => {
        // JSX takes a tag for a component only if its name starts with a capital letter, so the
        // icon is put into such a name first.
        const Icon = HEADER_BUTTON_ICONS[id]
        return (
          <SwitchSetting
            key={id}
            name={
              <>
                <Icon size={14} />
                {label} <small>{HEADER_BUTTON_NOTES[id]}</small>
              </>
            }
            label={`Show ${label}`}
            size="small"
            checked={headerButtonShown(settings, id)}
            onChange={() => change(copy => withHeaderButton(copy, id, !headerButtonShown(copy, id)))}
          />
        )
      })}
      <PluginButtonsSetting settings={settings} change={change} />
    </Under>
  </>
)

/**
 * Lists a switch for each plugin that brings a panel. One that isn't running is listed too, marked
 * as such, so its button can be chosen beforehand.
 */
function PluginButtonsSetting({ settings, change }: PartProps) {
  const { enabled, plugins } = usePlugins()
  // While plugins are turned off as a whole, none is listed. The filter is also what allows the
  // panel to be read without a check further down.
  const withPanel = enabled ? plugins.filter(({ panel }) => panel) : []
  // Without this the group's heading would stand there with nothing under it.
  if (withPanel.length === 0) return null
  return (
    <>
      <GroupName>Plugins — a button that opens the plugin's page as a tab</GroupName>
      {withPanel.map(plugin => {
        const { id, name, panel } = plugin
        return (
          <SwitchSetting
            key={id}
            name={
              <>
                <Puzzle size={14} />
                {panel!.title} — {name}
                {!isUp(plugin) && ' (not running)'}
              </>
            }
            label={`Show ${panel!.title}`}
            size="small"
            checked={pluginHeaderButtonShown(settings, id)}
            onChange={() =>
              change(copy => withPluginHeaderButton(copy, id, !pluginHeaderButtonShown(copy, id)))
            }
          />
        )
      })}
    </>
  )
}

/**
 * Drawn only while the home workspace is shown. Hiding that workspace leaves the path in the
 * settings, so it is back when the workspace is.
 */
function HomePathSetting({ settings, change }: PartProps) {
  const path = settings.homeWorkspacePath ?? ''
  // An emptied path removes the key instead of storing an empty text, so the settings look as if
  // none had ever been chosen. The key is taken out first and put back only when there is a path.
  const setPath = (path: string) =>
    change(({ homeWorkspacePath: _, ...copy }) => (path ? { ...copy, homeWorkspacePath: path } : copy))
  const isMissing = useIsMissing(path)
  return (
    <Setting name="Custom Home Path (Optional)">
      <FolderField
        label="Custom Home Path (Optional)"
        placeholder="Leave empty for system home directory"
        path={path}
        onChange={setPath}
      />
      {isMissing && (
        <FieldNote isProblem>This folder isn’t there. Until it is, the system home is used.</FieldNote>
      )}
      <div className={styles.below}>
        Set a custom directory to use as your home workspace instead of the system home
        {path && (
          <Button kind="quiet" size="small" onClick={() => setPath('')}>
            Reset to system home
          </Button>
        )}
      </div>
    </Setting>
  )
}

/** Whether there surely is no such folder. */
function useIsMissing(folder: string): boolean {
  // Holds the folder that was found missing, not a yes or no. If "/a" is missing and the path
  // becomes "/b", the two differ at once, so the notice goes without waiting for the next answer.
  const [missing, setMissing] = useState('')
  useEffect(() => {
    // Serves twice: a path of blanks only is not asked about, and later the same flag tells
    // whether an answer is still of use.
    let isWanted = folder.trim() !== ''
    if (!isWanted) return
    window.api.hasSettingsFolder(folder).then(
      isThere => isWanted && setMissing(isThere === false ? folder : ''),
      error => console.error('[Settings] The folder could not be looked for:', error),
    )
    // Each change of the path starts another question, and answers may come in any order. One for
    // a former path is dropped, or it could overwrite the newer result.
    return () => {
      isWanted = false
    }
  }, [folder])
  // Only a definite false leads here. While the answer is pending, or when asking failed, a path
  // not yet known to be missing brings no notice.
  return folder !== '' && missing === folder
}
