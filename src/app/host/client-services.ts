import { AppFailure } from '../failure'

/** The phone app's second bridge: about itself, its updates, and feedback to its makers. */
export interface ClientServicesBridge {
  getInfo(): string
  /** The id of the request; empty while another one is open. */
  request(service: string, parameters: string): string
  /** The reply as JSON, or nothing yet. */
  takeResult(requestId: string): string | null | undefined
}

export interface ClientServicesInfo {
  readonly client_id: string
  /** The system before the first "-", such as "android-arm64". */
  readonly platform?: string
  readonly updateChannel?: string
  /** The app looks for updates in its store by itself. */
  readonly automatic?: boolean
  /** Milliseconds since the epoch. */
  readonly lastCheck?: number
  readonly versionCode?: number
  /** API level of an Android device. */
  readonly sdk?: number
}

export type UpdateChannel = 'appgallery' | 'appstore' | 'website' | 'unavailable'

/** A package of the app to download. */
export interface UpdateRelease {
  readonly versionCode: number
  readonly versionName: string
  readonly url: string
  readonly sha256: string
  readonly minSdk: number
}

export interface Feedback {
  readonly category: string
  readonly message: string
  readonly contact: string
  readonly includeSystem: boolean
}

const POLL_INTERVAL = 150
const TIME_LIMIT = 65_000
const DAY = 86_400_000

/** The only host that packages of the app come from. */
const updateDownloadHost = import.meta.env?.VITE_UPDATE_DOWNLOAD_HOST ?? ''

export function nativeServices(): ClientServicesBridge | undefined {
  const { vornhallServices: services } = globalThis as { vornhallServices?: ClientServicesBridge }
  // Elements whose id or name says so are found under that name, too.
  return typeof services?.getInfo === 'function' ? services : undefined
}

export function clientInfo(services = nativeServices()): ClientServicesInfo | null {
  if (!services) return null
  const info = JSON.parse(services.getInfo()) as ClientServicesInfo | null
  return info?.client_id ? info : null
}

export function clientSystem(platform: string | undefined): string {
  return (platform ?? '').split('-', 1)[0]!
}

export function updateChannel(info: ClientServicesInfo | null): UpdateChannel {
  const system = clientSystem(info?.platform)
  const stated = info?.updateChannel
  if (system === 'harmonyos') return 'appgallery'
  if (system === 'ios') return 'appstore'
  if (stated === 'appgallery' || stated === 'appstore') return stated
  return stated === 'website' || (system === 'android' && !stated) ? 'website' : 'unavailable'
}

/** Lets nothing through that isn't a package from the one allowed place. */
export function validateRelease(reply: unknown, downloadHost = updateDownloadHost): UpdateRelease {
  const release = (reply ?? {}) as Partial<UpdateRelease>
  const { versionCode, versionName, url, sha256, minSdk } = release
  const prefix = `https://${downloadHost}/downloads/`
  const valid =
    downloadHost !== '' &&
    Number.isSafeInteger(versionCode) &&
    versionCode! > 0 &&
    isMatch(versionName, /^\d+\.\d+\.\d+$/) &&
    typeof url === 'string' &&
    url.startsWith(prefix) &&
    /^[\w.-]+\.apk$/.test(url.slice(prefix.length)) &&
    isMatch(sha256, /^[\da-f]{64}$/) &&
    Number.isInteger(minSdk) &&
    minSdk! >= 26
  if (!valid) throw new AppFailure('services.invalidRelease')
  return release as UpdateRelease
}

function isMatch(value: unknown, pattern: RegExp): boolean {
  return typeof value === 'string' && pattern.test(value)
}

/** Asks the app for a service and waits for its reply, at most 65 seconds. */
export async function requestService(
  service: 'updates' | 'feedback',
  parameters: object = {},
  services = nativeServices(),
): Promise<unknown> {
  if (!services) throw new AppFailure('services.unavailable')
  const id = services.request(service, JSON.stringify(parameters))
  if (!id) throw new AppFailure('services.busy')
  const deadline = Date.now() + TIME_LIMIT
  while (Date.now() < deadline) {
    await new Promise((resolve) => setTimeout(resolve, POLL_INTERVAL))
    const text = services.takeResult(id)
    if (!text) continue
    const reply = JSON.parse(text) as { ok?: boolean; data?: unknown; error?: string }
    if (reply.ok !== true) throw reply.error ? new Error(reply.error) : new AppFailure('services.failed')
    return reply.data
  }
  throw new AppFailure(service === 'feedback' ? 'services.feedbackUnclear' : 'services.timeout')
}

/** Once a day, where the app looks for updates by itself: whether its store has a new version to offer. */
export async function checkAutomaticStoreUpdate(): Promise<boolean> {
  const info = clientInfo()
  if (info?.automatic !== true || updateChannel(info) !== 'appgallery') return false
  if (Date.now() - (info.lastCheck ?? 0) < DAY) return false
  const answer = (await requestService('updates')) as { channel?: string; available?: boolean } | undefined
  return answer?.channel === 'appgallery' && answer.available === true
}
