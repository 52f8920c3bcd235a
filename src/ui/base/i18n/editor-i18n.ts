import type { TextKey } from './texts'

/** Texts of one locale, by dotted key (`dialog.close`). Texts may hold placeholders: `{title}`. */
export type MessageCatalog = Readonly<Record<string, string>>

/** Catalogs by locale tag (`en-US`, `zh-CN`). */
export type CatalogSet = Readonly<Record<string, MessageCatalog>>

export type MessageParameters = Readonly<Record<string, unknown>>

export interface EditorI18nOptions {
  /** Active locale; `en-US` unless given. */
  locale?: string
  /** Consulted for keys that the active locale lacks; `en-US` unless given. */
  fallbackLocale?: string
  catalogs?: CatalogSet
  /** Replace entries of `catalogs` with the same locale and key. */
  overrides?: CatalogSet
  /** Told of every look-up that found nothing in either locale. */
  onMissingKey?: (key: string, locale: string) => void
}

/**
 * The texts, numbers and dates of one locale. Not reactive: a change of locale is made by putting a new
 * object into the holder that `useEditorI18n` gives.
 */
export class EditorI18n {
  readonly fallbackLocale: string
  private currentLocale: string
  private readonly texts = new Map<string, Map<string, string>>()
  private readonly merged = new Map<string, WeakSet<MessageCatalog>>()
  private readonly onMissingKey: EditorI18nOptions['onMissingKey']

  constructor(options: EditorI18nOptions = {}) {
    this.currentLocale = options.locale ?? 'en-US'
    this.fallbackLocale = options.fallbackLocale ?? 'en-US'
    this.onMissingKey = options.onMissingKey
    this.registerCatalogs(options.catalogs)
    this.registerCatalogs(options.overrides, { override: true })
  }

  get locale(): string {
    return this.currentLocale
  }

  /** Where the reader's device is set to a region of the same language, its dates are told as there. */
  get region(): string {
    const { locale } = new Intl.DateTimeFormat().resolvedOptions()
    return locale.split('-')[0] === this.currentLocale.split('-')[0] ? locale : this.currentLocale
  }

  /** Later look-ups use this locale; nothing renders again because of it. */
  setLocale(locale: string): void {
    this.currentLocale = locale
  }

  /**
   * Adds texts. The first catalog to bring a key keeps it, unless a later one comes with `override`.
   * The same catalog object is merged once, so components may register theirs each time they mount.
   */
  registerCatalog(locale: string, catalog: MessageCatalog, { override = false } = {}): void {
    const merged = entryOf(this.merged, locale, () => new WeakSet<MessageCatalog>())
    if (!override && merged.has(catalog)) return
    const texts = entryOf(this.texts, locale, () => new Map<string, string>())
    for (const [key, text] of Object.entries(catalog)) {
      if (override || !texts.has(key)) texts.set(key, text)
    }
    if (!override) merged.add(catalog)
  }

  registerCatalogs(catalogs: CatalogSet | undefined, options?: { override?: boolean }): void {
    for (const [locale, catalog] of Object.entries(catalogs ?? {})) this.registerCatalog(locale, catalog, options)
  }

  /** Whether the active locale has a text of its own. */
  has(key: string): boolean {
    return this.texts.get(this.currentLocale)?.has(key) ?? false
  }

  /** The text as written, or nothing when neither locale has the key. */
  resolve(key: string): string | undefined {
    const text = this.texts.get(this.currentLocale)?.get(key) ?? this.texts.get(this.fallbackLocale)?.get(key)
    if (text === undefined) this.onMissingKey?.(key, this.currentLocale)
    return text
  }

  /** The keys whose text in the active locale reads like this. */
  keysOf(text: string): readonly string[] {
    const texts = this.texts.get(this.currentLocale) ?? this.texts.get(this.fallbackLocale) ?? []
    return [...texts].flatMap(([key, own]) => (own === text ? [key] : []))
  }

  /** The text with its placeholders filled; the key itself when there is no text. */
  t(key: TextKey, parameters?: MessageParameters): string {
    return this.textFor(key, parameters)
  }

  /** As `t`, for a key that comes from outside: the code of a failure, or a host's own text. */
  textFor(key: string, parameters: MessageParameters = {}): string {
    return fill(this.resolve(key) ?? key, parameters)
  }

  /**
   * The variant for a count: `key.one`, `key.few` and so on by the plural rules of the locale, else
   * `key.other`, else `key`. The count fills `{count}`.
   */
  tc(key: string, count: number, parameters: MessageParameters = {}): string {
    const category = new Intl.PluralRules(this.currentLocale).select(count)
    const text = this.resolve(`${key}.${category}`) ?? this.resolve(`${key}.other`) ?? this.resolve(key)
    if (text === undefined) this.onMissingKey?.(key, this.currentLocale)
    return fill(text ?? key, { ...parameters, count })
  }

  number(value: number, options?: Intl.NumberFormatOptions): string {
    return new Intl.NumberFormat(this.currentLocale, options).format(value)
  }

  date(value: Date | number | string, options?: Intl.DateTimeFormatOptions): string {
    return new Intl.DateTimeFormat(this.region, options).format(value instanceof Date ? value : new Date(value))
  }
}

/** Placeholders without a parameter stay as written. */
export function fill(text: string, parameters: MessageParameters): string {
  return text.replace(/\{([^{}]+)\}/g, (placeholder, name: string) =>
    Object.hasOwn(parameters, name) ? String(parameters[name]) : placeholder,
  )
}

function entryOf<K, V>(map: Map<K, V>, key: K, create: () => V): V {
  let value = map.get(key)
  if (value === undefined) map.set(key, (value = create()))
  return value
}
