export interface AppSettings {
  readonly language: 'system' | 'en' | 'zh-CN'
  readonly checkForUpdatesAutomatically: boolean
  /** The activity panel opens by itself, for instance when an assistant gives a command. */
  readonly openAiActivityAutomatically: boolean
  readonly reduceMotion: boolean
}

export const defaultAppSettings: AppSettings = {
  language: 'system',
  checkForUpdatesAutomatically: true,
  openAiActivityAutomatically: true,
  reduceMotion: false,
}

const key = 'vornhall.settings.v1'

/** Always complete and always a new record: what is missing or makes no sense there takes its default. */
export function readAppSettings(storage?: Pick<Storage, 'getItem'>): AppSettings {
  try {
    const stored: unknown = JSON.parse((storage ?? localStorage).getItem(key) ?? 'null')
    if (typeof stored !== 'object' || stored === null) return { ...defaultAppSettings }
    const fields = stored as Readonly<Record<string, unknown>>
    const flag = (name: Exclude<keyof AppSettings, 'language'>) => {
      const value = fields[name]
      return typeof value === 'boolean' ? value : defaultAppSettings[name]
    }
    const language = (['system', 'en', 'zh-CN'] as const).find((value) => value === fields.language)
    return {
      language: language ?? defaultAppSettings.language,
      checkForUpdatesAutomatically: flag('checkForUpdatesAutomatically'),
      openAiActivityAutomatically: flag('openAiActivityAutomatically'),
      reduceMotion: flag('reduceMotion'),
    }
  } catch {
    // Storage may be forbidden, its text damaged: neither may keep the page from starting.
    return { ...defaultAppSettings }
  }
}

export function writeAppSettings(settings: AppSettings, storage: Pick<Storage, 'setItem'> = localStorage): void {
  storage.setItem(key, JSON.stringify(settings))
}
