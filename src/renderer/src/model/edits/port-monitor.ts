/*
 * Keeps the person's decisions about ports in the stored settings: what is to be ignored joins a
 * list, and an action that succeeded leaves a log entry. The handlers hand changeSettings a
 * function of the settings as they are stored at that moment, so a list and its log entry are
 * saved together in one write.
 */
import type { AppSettings } from '../../../../shared/records/settings'
import { changeSettings } from './settings'

export interface PortActionLogEntry {
  timestamp: number
  action: 'ignore-port' | 'ignore-process' | 'kill'
  target: string
  port: number
  details?: string
}

function withLogEntry(settings: AppSettings, entry: Omit<PortActionLogEntry, 'timestamp'>): AppSettings {
  const portActionLogs = [...(settings.portActionLogs ?? []), { timestamp: Date.now(), ...entry }]
  return { ...settings, portActionLogs }
}

export async function handleIgnorePort(port: number): Promise<void> {
  await changeSettings(stored => ({
    ...withLogEntry(stored, { action: 'ignore-port', target: String(port), port }),
    ignoredPorts: [...(stored.ignoredPorts ?? []), port],
  }))
}

export async function handleIgnoreProcess(processName: string, port: number): Promise<void> {
  await changeSettings(stored => ({
    ...withLogEntry(stored, { action: 'ignore-process', target: processName, port }),
    ignoredProcesses: [...(stored.ignoredProcesses ?? []), processName],
  }))
}

/** Logs the end of the process only when it has ended. */
export async function handleKillProcess(pid: number, port: number): Promise<boolean> {
  // Only a strict true counts as ended. With another answer nothing is logged and the caller gets
  // false.
  const hasEnded = (await window.api.killProcess(pid)) === true
  if (hasEnded) {
    const details = 'Process terminated by user'
    await changeSettings(stored =>
      withLogEntry(stored, { action: 'kill', target: String(pid), port, details }),
    )
  }
  return hasEnded
}
