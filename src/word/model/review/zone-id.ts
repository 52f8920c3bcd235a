import { WordEditorError } from '../error'

/** The zone that stands for all headers and footers. No document has it among its own. */
export const headerFooterZoneId = '00000000-0000-4000-8000-000000000001'

/** Documents keep a zone as a hidden bookmark, named by the 32 digits of its id. */
export const zoneBookmarkName = (zoneId: string) => `_zone_${zoneId.replaceAll('-', '').toLowerCase()}`

export const isZoneBookmarkName = (name: string) => /^_zone_[\da-f]{32}$/i.test(name)

/** A zone's id as it is kept: lower case, with hyphens. */
export function canonicalZoneId(value: unknown): string {
  const digits =
    typeof value === 'string'
      ? /^([\da-f]{8})-?([\da-f]{4})-?([\da-f]{4})-?([\da-f]{4})-?([\da-f]{12})$/i.exec(value)
      : null
  if (digits) return digits.slice(1).join('-').toLowerCase()
  throw new WordEditorError('InvalidArgument', `A zone id must be a UUID: ${String(value)}`)
}
