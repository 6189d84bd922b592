import { CircleCheck, Minus, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { Switch } from '../ui/choices'
import { classes } from '../ui/classes'
import styles from './rows.module.css'

/** What every page of the settings is made of: its title, blocks under it, and a row for each thing that can be set. */

interface TextProps {
  children: ReactNode
}

export const PageTitle = ({ children }: TextProps) => <h3 className={styles.title}>{children}</h3>

interface BlockTitleProps extends TextProps {
  icon?: ReactNode
  /** At the right: what concerns the whole block. */
  action?: ReactNode
}

export const BlockTitle = ({ icon, action, children }: BlockTitleProps) => (
  <h4 className={styles.block}>
    {icon}
    <span>{children}</span>
    {action}
  </h4>
)

export const Lead = ({ children }: TextProps) => <p className={styles.lead}>{children}</p>
export const GroupName = ({ children }: TextProps) => <h5 className={styles.group}>{children}</h5>
export const Remark = ({ children }: TextProps) => <p className={styles.remark}>{children}</p>

export const Tip = ({ label = 'Tip', children }: TextProps & { label?: string }) => (
  <p className={styles.tip}>
    <b>{label}:</b> {children}
  </p>
)

/** A field for what programs read, with the buttons that belong to it. */
export const FieldLine = ({ children }: TextProps) => <div className={styles.field}>{children}</div>

interface SettingProps {
  name?: ReactNode
  note?: ReactNode
  control?: ReactNode
  /** The control is as low as the name, and stands on its line. */
  isBeside?: boolean
  /** Nothing comes of it as things stand. */
  isOff?: boolean
  /** Below, in the whole width. */
  children?: ReactNode
}

export const Setting = ({ name, note, control, isBeside, isOff, children }: SettingProps) => (
  <div className={classes(styles.setting, isOff && styles.off)} data-setting>
    {name && <span className={styles.name}>{name}</span>}
    {note && <span className={styles.note}>{note}</span>}
    {control && <span className={classes(styles.control, isBeside && styles.beside)}>{control}</span>}
    {children && <div className={styles.more}>{children}</div>}
  </div>
)

interface SwitchSettingProps extends Omit<SettingProps, 'control' | 'isBeside'> {
  /** The switch's own name, where that of the row is more than a text. */
  label?: string
  checked: boolean
  disabled?: boolean
  size?: 'small' | 'medium'
  /** Before the switch. */
  mark?: ReactNode
  onChange(isOn: boolean): void
}

export const SwitchSetting = ({
  label,
  checked,
  disabled,
  size,
  mark,
  onChange,
  ...row
}: SwitchSettingProps) => (
  <Setting
    {...row}
    control={
      <>
        {mark}
        <Switch
          aria-label={label ?? String(row.name)}
          checked={checked}
          disabled={disabled}
          size={size}
          onChange={onChange}
        />
      </>
    }
  />
)

interface UnderProps extends TextProps {
  /** Many short rows. */
  isList?: boolean
  isOff?: boolean
  title?: string
}

/** What belongs to the row above. */
export const Under = ({ isList, isOff, title, children }: UnderProps) => (
  <div className={classes(styles.under, isList && styles.list, isOff && styles.off)} title={title}>
    {children}
  </div>
)

const STATUS_ICONS = { good: CircleCheck, wrong: TriangleAlert, none: Minus }

/** How something stands that the row sets. */
export function StatusLine({ tone, children }: TextProps & { tone: keyof typeof STATUS_ICONS }) {
  const Icon = STATUS_ICONS[tone]
  return (
    <p className={styles.status} data-tone={tone} role="status">
      <Icon size={14} />
      <span>{children}</span>
    </p>
  )
}
