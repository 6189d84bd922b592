import type { CorvelConnection } from '../ingest/adapter'
import { Observed } from '../observed'
import { memoryStorage, workingStorage } from '../storage'
import { type DevClip, renderDevClipItem, renderDevClipList } from './clips'

export interface DevModeState {
  /** Reports are copied instead of sent. */
  isOn: boolean
  clips: readonly DevClip[]
  /** What the clipboard didn't take. */
  refusedText: string | null
  settingsOpen: boolean
  connection: 'unknown' | 'asking' | 'failed' | CorvelConnection
}

interface DevModeOptions {
  /** By default, the page's address tells. */
  isDevelopment?: boolean | undefined
  /** It can be turned on anywhere, and is on unless somebody has chosen otherwise. */
  isDefault: boolean
  /** Null when nobody could say. */
  fetchConnection: (() => Promise<CorvelConnection | null>) | null
  announce(message: string): void
}

const DEV_MODE_KEY = 'tellwick:dev-mode'
const SETTINGS_KEY = 'tellwick:settings-visible'

export class DevMode extends Observed<DevModeState> {
  /** Only where the person develops, or where the host says so: nobody else's report may end in a clipboard. */
  readonly canToggle: boolean
  readonly hasSettings: boolean
  private readonly storage = workingStorage() ?? memoryStorage()

  constructor(private readonly options: DevModeOptions) {
    super({ isOn: false, clips: [], refusedText: null, settingsOpen: false, connection: 'unknown' })
    const { isDefault, isDevelopment = isDevelopmentHost(location.hostname) } = options
    this.canToggle = isDefault || isDevelopment
    this.hasSettings = this.canToggle || isSettingsRequested(location.search)
    const stored = this.storage.getItem(DEV_MODE_KEY)
    this.set({ isOn: stored === 'on' || (isDefault && stored !== 'off') })
  }

  toggle(isOn: boolean): void {
    this.storage.setItem(DEV_MODE_KEY, isOn ? 'on' : 'off')
    this.set({ isOn, clips: [], refusedText: null })
    this.options.announce(
      isOn
        ? '개발용 모드를 켰습니다. 이제 제보는 수집처로 가지 않고 클립보드로 복사됩니다.'
        : '개발용 모드를 껐습니다. 이제 제보가 수집처로 갑니다.',
    )
  }

  /** Asks once where reports go. */
  async toggleSettings(): Promise<void> {
    const settingsOpen = !this.getState().settingsOpen
    this.set({ settingsOpen })
    if (!settingsOpen || this.getState().connection !== 'unknown') return
    this.set({ connection: 'asking' })
    const asked = Promise.resolve(this.options.fetchConnection?.() ?? null)
    this.set({ connection: (await asked.catch(() => null)) ?? 'failed' })
  }

  copy(clip: DevClip): void {
    this.set({ clips: [...this.getState().clips, clip] })
    void this.write(renderDevClipItem(clip))
  }

  copyAll(): void {
    void this.write(renderDevClipList(this.getState().clips))
  }

  forgetRefused(): void {
    this.set({ refusedText: null })
  }

  private async write(text: string): Promise<void> {
    try {
      await navigator.clipboard.writeText(text)
      this.set({ refusedText: null })
    } catch {
      this.set({ refusedText: text })
    }
  }
}

/** The person's own machine, and those beside it. */
export const isDevelopmentHost = (name: string): boolean =>
  /^(?:localhost|127\.0\.0\.1|\[?::1\]?|.+\.localhost|.+\.local)$/.test(name.trim().toLowerCase())

/** Once asked for in a page's address, they stay for the life of its tab. */
function isSettingsRequested(search: string): boolean {
  const isAsked = new URLSearchParams(search).get('twk-settings') === '1'
  try {
    if (isAsked) sessionStorage.setItem(SETTINGS_KEY, '1')
    return isAsked || sessionStorage.getItem(SETTINGS_KEY) === '1'
  } catch {
    return isAsked
  }
}
