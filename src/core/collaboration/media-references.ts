import { parseDataUrl } from '@/ooxml'
import { assetDataUrl, collaborationAssetId, isCollaborationAssetId, parseAssetDataUrl } from '@/core/kernels'
import type { AssetUpload } from './asset-channel'

/*
 * Media in edits that participants send one another. Inside an edit a medium is a data address, such as in `src`. With
 * media in the asset channel, its content address takes that place: `assetRef` with `mimeType` for `src`,
 * `posterSrcAssetRef` with `posterSrcMimeType` for `posterSrc`.
 */

const referenceOf = (field: string) => (field === 'src' ? 'assetRef' : `${field}AssetRef`)
const typeOf = (field: string) => (field === 'src' ? 'mimeType' : `${field}MimeType`)

/** The field whose medium a reference stands for; nothing for other fields. */
function fieldOfReference(name: string): string | undefined {
  if (name === 'assetRef') return 'src'
  return name.endsWith('AssetRef') ? name.slice(0, -'AssetRef'.length) : undefined
}

const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !ArrayBuffer.isView(value)

/** A copy in which the function has had each field of each record; what it leaves alone is shared. */
function mapFields<T>(value: T, change: (record: object, field: string, inner: unknown) => object | undefined): T {
  if (!isRecord(value)) return value
  if (Array.isArray(value)) {
    const next = value.map((one: unknown) => mapFields(one, change))
    return next.some((one, index) => one !== value[index]) ? (next as T) : value
  }
  let isChanged = false
  const entries = Object.entries(value).flatMap(([field, inner]) => {
    const replaced = change(value, field, inner)
    const next = replaced ? Object.entries(replaced) : [[field, mapFields(inner, change)] as const]
    isChanged ||= replaced !== undefined || next[0]![1] !== inner
    return next
  })
  return isChanged ? (Object.fromEntries(entries) as T) : value
}

/** What people write may look like an address of data, but is none. */
const isInline = (value: string, field: string): boolean =>
  field !== 'text' && /^data:[^;,\s/]+\/[^,]*,./i.test(value) && !parseAssetDataUrl(value)

function strings(value: unknown, visit: (text: string, field: string) => void, field = ''): void {
  if (typeof value === 'string') visit(value, field)
  else if (isRecord(value)) for (const [name, inner] of Object.entries(value)) strings(inner, visit, name)
}

/** Whether edits carry media themselves. */
export function hasInlineMedia(intents: unknown): boolean {
  let has = false
  strings(intents, (text, field) => (has ||= isInline(text, field)))
  return has
}

/** Content addresses with media types: those in references, and those in the addresses that documents use. */
export function listAssetReferences(value: unknown): ReadonlyMap<string, string> {
  const found = new Map<string, string>()
  strings(value, (text) => {
    const asset = text.includes(';asset=') ? parseAssetDataUrl(text) : undefined
    if (asset) found.set(asset.assetId, asset.mediaType)
  })
  mapFields(value, (record, field, inner) => {
    const named = fieldOfReference(field)
    if (named !== undefined && typeof inner === 'string') {
      found.set(inner, String((record as Readonly<Record<string, unknown>>)[typeOf(named)] ?? ''))
    }
    return undefined
  })
  return found
}

/** The edits with the addresses that documents use in place of references. Fails for references that are none. */
export function expandAssetReferences<T>(intents: T): T {
  return mapFields(intents, (record, field, inner) => {
    const named = fieldOfReference(field)
    if (named === undefined) return isTypeOfReference(record, field) ? {} : undefined
    const given = record as Readonly<Record<string, unknown>>
    if (given[named] !== undefined) throw new Error(`${field} and ${named} cannot both be present`)
    if (!isCollaborationAssetId(inner)) throw new Error(`${field} is not an asset id`)
    const mediaType = given[typeOf(named)]
    if (typeof mediaType !== 'string' || !mediaType) throw new Error(`${field} needs its ${typeOf(named)}`)
    return { [named]: assetDataUrl({ mediaType, assetId: inner }) }
  })
}

/** Whether a field only tells the type of a medium that its record refers to. */
function isTypeOfReference(record: object, field: string): boolean {
  if (field === 'mimeType') return 'assetRef' in record
  return field.endsWith('MimeType') && referenceOf(field.slice(0, -'MimeType'.length)) in record
}

const EXTENSIONS: Readonly<Record<string, string>> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/gif': 'gif',
  'image/svg+xml': 'svg',
  'image/webp': 'webp',
  'video/mp4': 'mp4',
  'audio/mpeg': 'mp3',
}

/** The edits with references in place of addresses of media that the document only names. */
export function referToAssets<T>(intents: T): T {
  return mapFields(intents, (_, field, inner) => {
    const asset = typeof inner === 'string' && field !== 'text' ? parseAssetDataUrl(inner) : undefined
    return asset && { [referenceOf(field)]: asset.assetId, [typeOf(field)]: asset.mediaType }
  })
}

/** The edits with references in place of media, and the media to upload, each once. */
export async function extractInlineMedia<T>(
  intents: T,
): Promise<{ readonly intents: T; readonly uploads: readonly AssetUpload[] }> {
  const inline = new Set<string>()
  strings(intents, (text, field) => isInline(text, field) && inline.add(text))
  const media = new Map(
    await Promise.all(
      [...inline].map(async (address) => {
        const { mediaType, bytes } = parseDataUrl(address)!
        return [address, { assetId: await collaborationAssetId(bytes), mediaType, bytes }] as const
      }),
    ),
  )
  const names = new Map<string, string>()
  const rewritten = mapFields(intents, (record, field, inner) => {
    if (typeof inner !== 'string' || field === 'text') return undefined
    const asset = media.get(inner) ?? parseAssetDataUrl(inner)
    if (!asset) return undefined
    const { name } = record as { readonly name?: unknown }
    if (typeof name === 'string' && name) names.set(asset.assetId, name)
    return { [referenceOf(field)]: asset.assetId, [typeOf(field)]: asset.mediaType }
  })
  const uploads = new Map(
    [...media.values()].map((asset): [string, AssetUpload] => {
      const name = names.get(asset.assetId) ?? 'media'
      const extension = EXTENSIONS[asset.mediaType]
      const fileName = extension && !name.includes('.') ? `${name}.${extension}` : name
      return [asset.assetId, { ...asset, fileName }]
    }),
  )
  return { intents: rewritten, uploads: [...uploads.values()] }
}
