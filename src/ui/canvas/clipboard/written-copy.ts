import { customFormatsOf, normalizeMimeType } from './clipboard-content'
import type { ClipboardContent, ClipboardReadResult } from './clipboard-content'

/** What a copy event of this page handed to the system last. */
let written: ClipboardContent | undefined

export const rememberCopy = (content: ClipboardContent): void => void (written = content)

/** What marks the HTML of a copy as its own. */
const markOf = (html = ''): string | undefined => /\sdata-[\w-]+(?:="[^"]*")?/.exec(html)?.[0]

/**
 * Browsers keep the custom formats of copy events from commands that paste, and give them only text and HTML. They are
 * added again where these are the page's own last copy.
 */
export function withOwnFormats(found: ClipboardReadResult, mimeTypes: readonly string[]): ClipboardReadResult {
  const mark = markOf(written?.html)
  const sameText = (text: string) => text.replaceAll('\r\n', '\n')
  const isOwn = mark && found.html.includes(mark) && sameText(found.plainText) === sameText(written!.plainText)
  if (!isOwn) return found
  const payloads = new Map(customFormatsOf(written!).map(({ mime, payload }) => [normalizeMimeType(mime), payload]))
  const own = mimeTypes.flatMap((type) => {
    const payload = payloads.get(normalizeMimeType(type))
    return payload === undefined ? [] : [[type, payload] as const]
  })
  return { ...found, custom: { ...Object.fromEntries(own), ...found.custom } }
}
