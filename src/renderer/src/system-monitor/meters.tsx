/*
 * Draws the card with the machine's load, battery and session counts from one `SystemInfo` value.
 * `Meters` turns each reading into a `MonitorRow`, which draws the text, a progress bar and any
 * extras. Colours follow from the percentage, with one scale for load and a reversed one for the
 * battery. Nothing is fetched or kept here; the caller passes the loading and failed states in
 * place of the data.
 */
import { BatteryMedium, Cpu, HardDrive, MemoryStick } from 'lucide-react'
import type { ReactNode } from 'react'
import type { BatteryInfo, SystemInfo } from '../../../shared/system-info'
import { Progress, Spinner } from '../ui/measures'
import styles from './meters.module.css'

/**
 * The bounds belong to the more urgent colour: 69 is the accent, 70 a warning, 90 a danger.
 */
const loadColor = (percent: number) =>
  percent >= 90 ? 'var(--danger)' : percent >= 70 ? 'var(--warning)' : 'var(--accent)'

/**
 * Runs the other way, as little charge is what matters: 10 is a danger, 30 a warning, 31 fine.
 */
const chargeColor = (percent: number) =>
  percent <= 10 ? 'var(--danger)' : percent <= 30 ? 'var(--warning)' : 'var(--success)'

/**
 * The two words are dealt with first, which leaves `info` as a `SystemInfo` for everything below.
 */
export function Meters({ info }: { info: SystemInfo | 'loading' | 'failed' }) {
  if (info === 'loading') {
    return (
      <section className={`${styles.card} ${styles.loading}`}>
        <p className={styles.notice}>
          <Spinner /> Loading...
        </p>
      </section>
    )
  }
  if (info === 'failed') {
    return (
      <section className={styles.card}>
        <p className={styles.notice}>Failed to load system info</p>
      </section>
    )
  }
  // `disk.usagePercent` is text: `parseInt` takes its leading digits, so "43%" gives 43, and text
  // without a number falls back to 0 for the bar. `battery` may be missing, and its row is then
  // left out.
  const { cpu, memory, disk, battery, uptime, terminal } = info
  return (
    <section className={styles.card}>
      <MonitorRow
        icon={<Cpu size={16} />}
        label="CPU"
        value={`${cpu.usage.total}%`}
        percent={cpu.usage.total}
      >
        <div className={styles.cores}>
          {cpu.perCore.length > 0 && <CoreBars values={cpu.perCore} />}
          <p className={styles.detail}>{cpu.coreSummary || `${cpu.count} cores`}</p>
        </div>
      </MonitorRow>
      <MonitorRow
        icon={<MemoryStick size={16} />}
        label="RAM"
        value={`${memory.usedGB} / ${memory.totalGB} GB`}
        percent={memory.usagePercent}
      />
      <MonitorRow
        icon={<HardDrive size={16} />}
        label="Disk"
        value={`${disk.used} / ${disk.total}`}
        percent={Number.parseInt(disk.usagePercent, 10) || 0}
        detail={`${disk.available} free`}
      />
      {battery && (
        <MonitorRow
          icon={<BatteryMedium size={16} />}
          label="Battery"
          value={`${battery.percent}%`}
          percent={battery.percent}
          color={chargeColor(battery.percent)}
          detail={batteryWords(battery)}
        />
      )}
      <dl className={styles.facts}>
        <dt>Sessions</dt>
        <dd>{terminal.activeSessionCount}</dd>
        <dt className={styles.now}>Now</dt>
        <dd>
          <span data-state={terminal.workingCount > 0 ? 'working' : undefined}>
            {terminal.workingCount} working
          </span>
          {' · '}
          <span data-state={terminal.waitingCount > 0 ? 'waiting' : undefined}>
            {terminal.waitingCount} waiting
          </span>
        </dd>
        <dt>Uptime</dt>
        <dd>{uptime.formatted}</dd>
      </dl>
    </section>
  )
}

/**
 * The charging state goes before the power source, so a plugged-in battery that is charging says
 * so. "On AC power" remains for one that is plugged in but neither charging nor charged.
 */
function batteryWords({ status, powerSource }: BatteryInfo): string {
  if (status === 'charging') return 'Charging'
  if (status === 'charged') return 'Fully charged'
  return powerSource === 'AC' ? 'On AC power' : 'On battery'
}

interface MonitorRowProps {
  icon: ReactNode
  label: string
  value: string
  /**
   * From 0 to 100; the row divides it by 100 for `Progress`.
   */
  percent: number
  detail?: string
  color?: string
  children?: ReactNode
}

function MonitorRow(props: MonitorRowProps) {
  // The default colour can use `percent` because it is destructured earlier in the same pattern.
  // The battery row passes its own colour, as the load scale would paint a full battery as a
  // danger.
  const { icon, label, value, percent, detail, color = loadColor(percent), children } = props
  return (
    <div className={styles.meter}>
      <div className={styles.line}>
        {icon}
        {label}
        <b>{value}</b>
      </div>
      <Progress label={label} value={percent / 100} color={color} />
      {children}
      {detail && <p className={styles.detail}>{detail}</p>}
    </div>
  )
}

/** An idle core keeps a stub, so that it is seen to be there. */
const LEAST_BAR_PERCENT = 4

/**
 * The height is held between 4 and 100 percent, while the colour follows the real value: a core at
 * 0 gets a bar of 4 percent in the accent colour.
 */
function CoreBars({ values }: { values: readonly number[] }) {
  const cores = values.map((value, index) => ({ name: `Core ${index + 1}`, value }))
  // The bars are a single image to assistive technology, so this text, one line per core, serves
  // as both tooltip and label.
  const title = cores.map(({ name, value }) => `${name}: ${value}%`).join('\n')
  return (
    <div className={styles.bars} role="img" title={title} aria-label={title}>
      {cores.map(({ name, value }) => (
        <span key={name}>
          <i
            style={{
              height: `${Math.min(Math.max(value, LEAST_BAR_PERCENT), 100)}%`,
              background: loadColor(value),
            }}
          />
        </span>
      ))}
    </div>
  )
}
