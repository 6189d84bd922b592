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
  /** It can be turned on only where the person develops: nobody else's report may end in a clipboard. */
  canToggle: boolean
  fetchConnection(): Promise<CorvelConnection | null>
  announce(message: string): void
}

const DEV_MODE_KEY = 'tellwick:dev-mode'
const SETTINGS_KEY = 'tellwick:settings-visible'

export class DevMode extends Observed<DevModeState> {
  readonly canToggle: boolean
  readonly hasSettings: boolean
  private readonly storage = workingStorage() ?? memoryStorage()

  constructor(private readonly options: DevModeOptions) {
    super({ isOn: false, clips: [], refusedText: null, settingsOpen: false, connection: 'unknown' })
    this.canToggle = options.canToggle
    this.hasSettings = options.canToggle || isSettingsRequested(location.search)
    this.set({ isOn: this.storage.getItem(DEV_MODE_KEY) === 'on' })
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
    const settingsOpen = !this.get().settingsOpen
    this.set({ settingsOpen })
    if (!settingsOpen || this.get().connection !== 'unknown') return
    this.set({ connection: 'asking' })
    this.set({ connection: (await this.options.fetchConnection()) ?? 'failed' })
  }

  copy(clip: DevClip): void {
    this.set({ clips: [...this.get().clips, clip] })
    void this.write(renderDevClipItem(clip))
  }

  copyAll(): void {
    void this.write(renderDevClipList(this.get().clips))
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
