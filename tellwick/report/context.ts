/*
 * Gathers what a report says of its surroundings from functions that the host may supply. Their
 * answers are narrowed to text, numbers, lists or plain records, so that a wrong type becomes null
 * or is left out instead of stopping the report. The user is settled first, as the one part that
 * is waited for; the screen's name is read once and also serves the native part. The platform
 * decides whether the native or the web part can be filled. `source` and `extra` are passed on as
 * they are.
 */
import type { DiagnosticsSnapshot } from '../diagnostics/collector'
import type { KitStorage } from '../storage'
import { uuidv4 } from './uuid'
import { fieldsOf, nullableNumber, nullableString, safeCall, textOr, toPlainRecord } from './values'

export type Platform = 'web' | 'native'

/** Where and when a report was written, by whom, and what the page did just before. */
export interface ReportContext {
  app: string
  /** The host's name for what it showed. */
  screen: string | null
  url: string | null
  /** Of this visit. */
  sessionId: string
  /**
   * Null only when the host names nobody and a guest id can't be read or stored.
   */
  user: ContextUser | null
  /**
   * Without one from the host, an object with two nulls, so readers needn't check the object
   * itself.
   */
  source: ContextSource
  platform: Platform
  timezone: string | null
  clientTimestamp: string
  /**
   * Null for pages, and for a native host that supplies none of the native providers.
   */
  native: NativeContext | null
  /**
   * Null for native hosts and without `getWebContext`. If that is there but fails, this is an
   * object full of nulls.
   */
  web: WebContext | null
  /**
   * Null unless the host answered with both a network list and a log list.
   */
  diagnostics: DiagnosticsSnapshot | null
  /** What the host adds. */
  extra: Readonly<Record<string, unknown>>
}

export interface ContextUser {
  id: string
  email: string | null
  /**
   * True for ids made here, and for a host's own user only if the host says exactly `true`.
   */
  isGuest: boolean
  name?: string
  role?: string
}

/** Where the code of a screen is. */
export interface ContextSource {
  screenId: string | null
  sourceFile: string | null
}

export interface WebContext {
  /**
   * The object is there even if the host gave no sizes; each number is null on its own.
   */
  viewport: { width: number | null; height: number | null; devicePixelRatio: number | null }
  userAgent: string | null
}

/**
 * These lists make both the types below and the fields that are read at run time, so a name added
 * here appears in both.
 */
const APP_INFO = ['version', 'channel', 'updateId', 'runtimeVersion'] as const
const DEVICE = ['model', 'osName', 'osVersion', 'deviceType'] as const
const DISPLAY = ['width', 'height', 'pixelRatio', 'fontScale'] as const

type Texts<Name extends string> = Record<Name, string | null>
type Numbers<Name extends string> = Record<Name, number | null>

export interface NativeContext {
  /** The source of the screen. */
  screenPath: string | null
  /** The screens that lead here, in the host's order. */
  navPath: readonly string[]
  /**
   * A plain copy without functions, or null when the host's answer isn't a record.
   */
  routeParams: Readonly<Record<string, unknown>> | null
  appInfo: Texts<(typeof APP_INFO)[number]>
  device: Texts<(typeof DEVICE)[number]>
  display: Numbers<(typeof DISPLAY)[number]>
}

/** All that is called may be missing or fail: a report then only says less. */
export interface ContextOptions {
  app: string
  platform: Platform
  sessionId: string
  storage: KitStorage
  /** Whoever is signed in. Others are guests, who can be told from one another. */
  getUser?(): HostUser | null | Promise<HostUser | null>
  /**
   * Its answer is also the key into `screenSourceMap` and the navigation path when the host gives
   * none.
   */
  getCurrentScreen?(): string | null
  getUrl?(): string | null
  source?: ContextSource
  getTimezone?(): string | null
  /** For pages; all that follows up to `screenSourceMap` is for native hosts. */
  getWebContext?(): WebContext | null
  getAppInfo?(): Partial<NativeContext['appInfo']>
  getDevice?(): Partial<NativeContext['device']>
  getDisplay?(): Partial<NativeContext['display']>
  getNavPath?(): readonly string[]
  getRouteParams?(): object | null
  /**
   * From a screen's name, exactly as `getCurrentScreen` gives it, to its source file.
   */
  screenSourceMap?: Readonly<Record<string, string>>
  getDiagnostics?(): DiagnosticsSnapshot | null
  extra?: Readonly<Record<string, unknown>>
  now?(): number
  iso?(time: number): string
}

/**
 * Only the id is required; whatever else is missing is filled in or left out.
 */
export interface HostUser extends Partial<Omit<ContextUser, 'id'>> {
  id: string
}

/**
 * Changing this key makes every guest a new one, since the old id is no longer found.
 */
const GUEST_KEY = 'tellwick:guest-id'

/**
 * Throws for a time that isn't a valid date, such as NaN.
 */
export const isoTime = (time: number): string => new Date(time).toISOString()

export async function buildContext(options: ContextOptions): Promise<ReportContext> {
  const { app, platform, sessionId, storage, now = Date.now, iso = isoTime } = options
  const user = await resolveContextUser(options.getUser, storage)
  const screen = textOr(safeCall(options.getCurrentScreen, null), null)
  return {
    app,
    screen,
    url: nullableString(safeCall(options.getUrl, null)),
    sessionId,
    user,
    source: options.source ?? { screenId: null, sourceFile: null },
    platform,
    timezone: resolveTimezone(options.getTimezone),
    clientTimestamp: iso(now()),
    native: platform === 'native' ? buildNative(options, screen) : null,
    web: platform === 'web' && options.getWebContext ? buildWeb(options.getWebContext) : null,
    diagnostics: normalizeDiagnostics(safeCall(options.getDiagnostics, null)),
    extra: options.extra ?? {},
  }
}

/** Null where nobody is signed in and nothing can be stored. */
export async function resolveContextUser(
  getUser: ContextOptions['getUser'],
  storage: KitStorage,
): Promise<ContextUser | null> {
  // A host may answer at once or with a promise. The `catch` is for a promise that rejects, which
  // then counts as nobody signed in.
  const user = normalizeUser(await Promise.resolve(safeCall(getUser, null)).catch(() => null))
  if (user) return user
  try {
    return { id: await getOrCreateGuestId(storage), email: null, isGuest: true }
  } catch {
    return null
  }
}

/**
 * Without a usable id the rest is worth nothing, and the caller goes on to a guest. A missing
 * email becomes null, while a name or role that isn't text is left out altogether.
 */
function normalizeUser(user: unknown): ContextUser | null {
  const { id, email, isGuest, name, role } = fieldsOf(user)
  if (!nullableString(id)) return null
  return {
    id: id as string,
    email: textOr(email, null),
    isGuest: isGuest === true,
    ...(typeof name === 'string' && { name }),
    ...(typeof role === 'string' && { role }),
  }
}

export async function getOrCreateGuestId(storage: KitStorage): Promise<string> {
  const stored = await storage.get(GUEST_KEY)
  if (stored) return stored
  const id = `guest_${uuidv4()}`
  // Stored before it is given out. If that fails, the caller answers null rather than an id that
  // would be another one in the next report.
  await storage.set(GUEST_KEY, id)
  return id
}

/**
 * The host's answer comes first, then what the platform's `Intl` says, and null if neither gives a
 * name.
 */
const resolveTimezone = (getTimezone: ContextOptions['getTimezone']) =>
  nullableString(safeCall(getTimezone, null)) ??
  nullableString(safeCall(() => Intl.DateTimeFormat().resolvedOptions().timeZone, null))

function buildWeb(getWebContext: () => unknown): WebContext {
  const { viewport, userAgent } = fieldsOf(safeCall(getWebContext, null))
  const numbers = pick(['width', 'height', 'devicePixelRatio'], viewport, nullableNumber)
  return { viewport: numbers, userAgent: nullableString(userAgent) }
}

/** Null when the host has nothing to say of itself. */
function buildNative(options: ContextOptions, screen: string | null): NativeContext | null {
  const { getAppInfo, getDevice, getDisplay, getNavPath, getRouteParams, screenSourceMap } = options
  const providers = [getAppInfo, getDevice, getDisplay, getNavPath, getRouteParams, screenSourceMap]
  // Asks whether a provider exists, not whether it answers: a host whose only `getDevice` fails
  // still gets an object, with nulls in it.
  if (!providers.some(Boolean)) return null
  // If this isn't a list, the current screen stands in for it: `Orders` gives `['Orders']`, and no
  // screen gives an empty list.
  const navPath: unknown = safeCall(getNavPath, null)
  return {
    screenPath: screen ? nullableString(fieldsOf(screenSourceMap)[screen]) : null,
    navPath: Array.isArray(navPath)
      ? navPath.filter(entry => typeof entry === 'string')
      : screen
        ? [screen]
        : [],
    routeParams: toPlainRecord(safeCall(getRouteParams, null)),
    appInfo: pick(APP_INFO, safeCall(getAppInfo, null), nullableString),
    device: pick(DEVICE, safeCall(getDevice, null), nullableString),
    display: pick(DISPLAY, safeCall(getDisplay, null), nullableNumber),
  }
}

/**
 * Every name is in the result and nothing else is. Reading `{ width: 390, depth: 3 }` with the
 * display names gives a width of 390, null for the other three and no depth.
 */
function pick<Name extends string, Value>(
  names: readonly Name[],
  record: unknown,
  read: (value: unknown) => Value,
): Record<Name, Value> {
  const fields = fieldsOf(record)
  return Object.fromEntries(names.map(name => [name, read(fields[name])])) as Record<Name, Value>
}

/** Never an invented list: none says that nobody has looked. */
function normalizeDiagnostics(answer: DiagnosticsSnapshot | null): DiagnosticsSnapshot | null {
  const { network, logs, routes } = fieldsOf(answer)
  // Both lists are needed: an empty network list with logs of `'none'` gives null, not half a
  // snapshot.
  if (!Array.isArray(network) || !Array.isArray(logs)) return null
  // Routes may be missing, and are then an empty list. Other fields of the answer are kept.
  return { ...answer, network, logs, routes: Array.isArray(routes) ? routes : [] }
}
