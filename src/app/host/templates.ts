/**
 * Lists the document templates that a remote JSON catalog offers and downloads the chosen one.
 * Listing loads the catalog through a cache shared by the whole module, turns each raw entry into
 * a complete record in the wanted language, drops those it can't use, and then keeps one format.
 * The download works from such a record alone and compares the bytes with the checksum if there is
 * one.
 */
export interface TemplateSource {
  /** The catalog's address; others in it are relative to it. */
  readonly endpoint: string
  /** Format ids that this source offers. */
  readonly formats: readonly string[]
}

export interface TemplateEntry {
  readonly id: string
  readonly format: string
  readonly name: string
  readonly description: string
  readonly category: string
  readonly slides?: number
  readonly previewUrl?: string
  readonly fileUrl: string
  readonly bytes?: number
  /** In lower case. */
  readonly sha256?: string
}

type Localized<T> = T | Readonly<Record<string, T>>
type CatalogFile =
  | string
  | { readonly url?: string; readonly file?: string; readonly bytes?: number; readonly sha256?: string }

/**
 * An entry as it came from the JSON. Only its being an object has been checked, so `readTemplate`
 * tests the id and format itself.
 */
interface CatalogTemplate {
  readonly id?: unknown
  readonly format?: unknown
  readonly name?: Localized<string>
  readonly description?: Localized<string>
  readonly category?: Localized<string>
  readonly slides?: number
  readonly preview?: string
  readonly files?: Readonly<Record<string, CatalogFile>>
  readonly file?: CatalogFile
  readonly url?: CatalogFile
}

const isTemplate = (entry: unknown): entry is CatalogTemplate => typeof entry === 'object' && entry !== null

/**
 * Holds promises rather than results, so that calls made while a catalog is still loading share
 * one request.
 */
const catalogs = new Map<string, Promise<readonly CatalogTemplate[]>>()

/** The catalog is fetched once for each address; after a failure the next call tries again. */
function loadCatalog(endpoint: string): Promise<readonly CatalogTemplate[]> {
  let catalog = catalogs.get(endpoint)
  if (!catalog) {
    catalog = (async () => {
      // Takes no signal, because the request is shared: one caller's abort would fail the others
      // too.
      const response = await fetch(endpoint, { cache: 'no-cache' })
      if (!response.ok) throw new Error(`The template catalog answered ${response.status}.`)
      const { templates } = ((await response.json()) ?? {}) as { templates?: unknown }
      return Array.isArray(templates) ? templates.filter(isTemplate) : []
    })()
    catalogs.set(endpoint, catalog)
    // Callers still see the failure, since they get the original promise; this branch only forgets
    // it.
    catalog.catch(() => catalogs.delete(endpoint))
  }
  return catalog
}

/** The templates of one format, in the catalog's order. */
export async function listTemplates(
  source: TemplateSource,
  { format, locale, signal }: { readonly format: string; readonly locale: string; readonly signal?: AbortSignal },
): Promise<readonly TemplateEntry[]> {
  const catalog = await loadCatalog(source.endpoint)
  // An abort during loading shows only here, once the catalog has arrived, and the catalog stays
  // cached for the next call.
  signal?.throwIfAborted()
  const wanted = format.trim().toLowerCase().replace(/^\./, '')
  return catalog
    .flatMap((template) => readTemplate(template, source, locale) ?? [])
    .filter((one) => one.format === wanted)
}

function readTemplate(template: CatalogTemplate, source: TemplateSource, locale: string): TemplateEntry | undefined {
  const { id } = template
  const format = String(template.format ?? '').toLowerCase()
  if (typeof id !== 'string' || !id || !source.formats.some((one) => one.toLowerCase() === format)) return undefined
  // `files` wins over the single file even when it is empty; the entry then has no address and is
  // dropped.
  const file = template.files ? chosenFor(template.files, locale) : (template.file ?? template.url)
  const { url, bytes, sha256 } = typeof file === 'object' ? { ...file, url: file.url ?? file.file } : { url: file }
  const fileUrl = absolute(url, source.endpoint)
  if (!fileUrl) return undefined
  return {
    id,
    format,
    name: textFor(template.name, locale) || id,
    description: textFor(template.description, locale),
    category: textFor(template.category, locale),
    slides: template.slides,
    previewUrl: absolute(template.preview, source.endpoint),
    fileUrl,
    bytes,
    sha256: sha256?.toLowerCase(),
  }
}

/**
 * From the most exact to the most general: `zh-CN` gives `zh-CN`, `zh`, `en`.
 */
const tagsFor = (locale: string) => [locale, locale.split('-', 1)[0]!, 'en']

function chosenFor<T>(values: Readonly<Record<string, T>>, locale: string): T | undefined {
  const tag = tagsFor(locale).find((one) => values[one] !== undefined)
  return tag ? values[tag] : Object.values(values)[0]
}

function textFor(text: Localized<string> | undefined, locale: string): string {
  if (typeof text === 'string') return text
  if (!text) return ''
  // Unlike `chosenFor`, this passes over empty texts, so a blank translation falls through to the
  // next language and at last to any text there is.
  const texts = [...tagsFor(locale).map((tag) => text[tag]), ...Object.values(text)]
  return texts.find((one) => typeof one === 'string' && one !== '') ?? ''
}

function absolute(address: string | undefined, base: string): string | undefined {
  // For a catalog at `/3/index.json`, `a.pptx` becomes `/3/a.pptx` and `/b.pptx` stays at the root
  // of the host. An address that can't be parsed gives undefined instead of throwing, so one bad
  // entry doesn't spoil the list.
  return address && URL.canParse(address, base) ? new URL(address, base).href : undefined
}

/** Fails unless the file is what the catalog publishes. */
export async function downloadTemplate(
  template: TemplateEntry,
  signal?: AbortSignal,
): Promise<Uint8Array<ArrayBuffer>> {
  const { fileUrl, name, sha256 } = template
  const response = await fetch(fileUrl, signal && { signal })
  if (!response.ok) throw new Error(`${name} answered ${response.status}.`)
  const bytes = new Uint8Array(await response.arrayBuffer())
  if (bytes.length === 0) throw new Error(`${name} came back empty.`)
  if (sha256) {
    const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes))
    // Each byte needs two digits, 10 being `0a`; the text is in lower case, as `readTemplate`
    // makes the published one.
    const text = Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join('')
    if (text !== sha256) throw new Error(`${name} did not match its published checksum.`)
  }
  return bytes
}
