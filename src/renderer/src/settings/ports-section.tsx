/*
 * Draws the settings page for port monitoring: the polling switch, the port range, the ignored
 * ports and processes, and a log of past actions. It holds no state of its own. Values are read
 * from the settings passed in, and each edit goes back through `change` as a function from the
 * present copy to a new one, so an edit replaces its own field and leaves the others alone. Ports
 * and processes share one generic list of removable chips.
 */
import { Folder } from 'lucide-react'
import type { ReactNode } from 'react'
import type { AppSettings } from '../../../shared/records/settings'
import type { PortActionLogEntry } from '../model/edits/port-monitor'
import { Checkbox } from '../ui/choices'
import { FieldNote } from '../ui/field'
import { isMac } from '../ui/mac'
import { NUMBER, Table } from '../ui/measures'
import { ChipEntry, Chips } from './chips'
import { NumberField } from './number-field'
import styles from './ports-section.module.css'
import { BlockTitle, Lead, PageTitle, Setting, SwitchSetting } from './rows'
import type { SectionProps } from './section'

/**
 * The price of polling differs by platform, so the note does too. One branch is JSX and the other
 * plain text; both can stand inside the note of the switch below.
 */
const COST = isMac ? (
  <>
    This is the app's most expensive recurring task — it runs one <code>lsof</code> for the port list plus one
    per listening process.
  </>
) : (
  'It reads the list of open ports, and looks through all processes whenever a port is new.'
)
/**
 * `as const` keeps the keys as literal types, so `portFilter[key]` below is typed as one of these
 * two fields and not looked up by just any string. The fallback goes to the number field together
 * with the limits 1 and 65535.
 */
const FILTER_FIELDS = [
  { key: 'minPort', label: 'Min Port', fallback: 3000 },
  { key: 'maxPort', label: 'Max Port', fallback: 9000 },
] as const

/** Which listening ports the status bar lists. */
export function PortsSection({ settings, change }: SectionProps) {
  const { portFilter, ignoredPorts, ignoredProcesses, portActionLogs } = settings
  // The filter is a nested object, so it needs a spread of its own: without it, setting `minPort`
  // to 4000 would drop `enabled` and `maxPort`. It spreads the filter of the copy it is handed,
  // not the one from this render, so an edit made in between is kept.
  const changeFilter = (part: Partial<AppSettings['portFilter']>) =>
    change(copy => ({ ...copy, portFilter: { ...copy.portFilter, ...part } }))
  return (
    <>
      <PageTitle>Port Monitoring</PageTitle>
      <Lead>Detect local dev servers by polling every 30 seconds.</Lead>
      <SwitchSetting
        name="Enable background polling"
        note={
          <>
            {COST} Turning it off stops all of it; the refresh button in the status bar still works on demand.
          </>
        }
        checked={settings.portMonitorEnabled ?? true}
        onChange={portMonitorEnabled => change(copy => ({ ...copy, portMonitorEnabled }))}
      />

      <BlockTitle>Port Filter</BlockTitle>
      <Lead>Enable filter to show only development server ports</Lead>
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the box stands in it */}
      <label className={styles.filter}>
        <Checkbox checked={portFilter.enabled} onChange={enabled => changeFilter({ enabled })} />
        Enable port filter
      </label>
      {portFilter.enabled && (
        <div className={styles.range}>
          {FILTER_FIELDS.map(({ key, label, fallback }) => (
            <div key={key}>
              <span>{label}</span>
              <NumberField
                label={label}
                width="100%"
                value={portFilter[key]}
                min={1}
                max={65535}
                fallback={fallback}
                onChange={port => changeFilter({ [key]: port })}
              />
            </div>
          ))}
        </div>
      )}
      <FieldNote>Common dev ports: 3000 (React), 5173 (Vite), 8080 (Server)</FieldNote>

      <BlockTitle>Ignored Items</BlockTitle>
      <Lead>Ports and processes that are hidden from monitoring</Lead>
      <IgnoredSetting
        name="Ignored Ports"
        none="No ignored ports"
        items={ignoredPorts}
        onChange={ignoredPorts => change(copy => ({ ...copy, ignoredPorts }))}
      />
      <IgnoredSetting
        name="Ignored Processes (Folders)"
        none="No ignored processes"
        icon={<Folder size={12} />}
        items={ignoredProcesses}
        onChange={ignoredProcesses => change(copy => ({ ...copy, ignoredProcesses }))}
      />

      <BlockTitle>Action Logs</BlockTitle>
      <Lead>History of port and process actions</Lead>
      <ActionLogs entries={portActionLogs as Partial<PortActionLogEntry>[]} />
    </>
  )
}

/**
 * `Item` ties the list to its callback: ports come back as numbers and processes as strings, with
 * no conversion on the way.
 */
interface IgnoredSettingProps<Item> {
  name: string
  none: string
  icon?: ReactNode
  items: readonly Item[]
  onChange(items: Item[]): void
}

/**
 * Duplicates are drawn once, because the item is also the React key and keys must differ among
 * siblings. Removal filters the full list by value, so every copy goes: [3000, 3000, 5173] shows
 * two chips, and removing 3000 hands back [5173]. The list passed in is not altered; the callback
 * gets a new array.
 */
const IgnoredSetting = <Item extends number | string>({
  name,
  none,
  icon,
  items,
  onChange,
}: IgnoredSettingProps<Item>) => (
  <Setting name={name}>
    {items.length === 0 ? (
      <FieldNote>{none}</FieldNote>
    ) : (
      <Chips>
        {[...new Set(items)].map(item => (
          <ChipEntry
            key={item}
            icon={icon}
            removeTitle="Remove from ignored"
            removeLabel={`Remove ${item} from ignored`}
            onRemove={() => onChange(items.filter(other => other !== item))}
          >
            {item}
          </ChipEntry>
        ))}
      </Chips>
    )}
  </Setting>
)

/**
 * Entries are taken as partial, so a stored one that lacks a field still gets a row: a missing
 * action becomes an empty text, on which `replace` can work, and a missing port or details a dash.
 * The rows run from the last entry to the first; `toReversed` makes a copy, where `reverse` would
 * turn the settings' own array around. The visible action has its first hyphen replaced by a
 * space, while `data-action` keeps the raw value for the styles.
 */
const ActionLogs = ({ entries }: { entries: readonly Partial<PortActionLogEntry>[] }) => (
  <Table className={styles.logs}>
    <thead>
      <tr>
        <th>Time</th>
        <th>Action</th>
        <th className={NUMBER}>Port</th>
        <th>Target</th>
        <th>Details</th>
      </tr>
    </thead>
    <tbody>
      {entries.length === 0 && (
        <tr>
          <td colSpan={5}>No actions recorded yet</td>
        </tr>
      )}
      {entries.toReversed().map(({ timestamp = 0, action = '', port, target, details }) => (
        <tr key={`${timestamp} ${action} ${target}`}>
          <td>{new Date(timestamp).toLocaleString()}</td>
          <td>
            <span className={styles.action} data-action={action}>
              {action.replace('-', ' ')}
            </span>
          </td>
          <td className={NUMBER}>{port || '-'}</td>
          <td title={target}>{target}</td>
          <td>{details || '-'}</td>
        </tr>
      ))}
    </tbody>
  </Table>
)
