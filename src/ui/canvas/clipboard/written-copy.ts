import { allFormatsOf, customFormatsOf, normalizeMimeType } from './clipboard-content'
import type { ClipboardContent, ClipboardReadResult, CustomFormat, LaterFormat } from './clipboard-content'

/** What this page handed to the system last. */
let written: ClipboardContent | undefined

/** Here pages of this browser ask each other for what the system keeps from them. */
const CHANNEL = 'vornhall-copy'
/** How long another page may take to answer, in milliseconds. */
const PATIENCE = 300
/** The same for one that has said that it is writing the formats. */
const WRITING = 20_000
let answering: BroadcastChannel | undefined

/** What marks the HTML of a copy as its own. */
const markOf = (html = ''): string | undefined => /\sdata-[\w-]+(?:="[^"]*")?/.exec(html)?.[0]

interface Message {
  readonly asked?: string
  /** The text beside it. */
  readonly text?: string
  readonly found?: string
  /** Absent in an answer: they follow. */
  readonly formats?: readonly CustomFormat[]
}

/** Systems write line ends and blanks in their own way. */
const sameText = (text: string) => text.replaceAll(/\s+/g, ' ').trim()

export const isLastCopy = (content: ClipboardContent): boolean => written === content

export function rememberCopy(content: ClipboardContent): void {
  written = content
  if (answering || typeof document === 'undefined') return
  const channel = new BroadcastChannel(CHANNEL)
  answering = channel
  channel.addEventListener('message', ({ data: { asked, text } }: MessageEvent<Message>) => {
    if (asked === undefined || asked !== markOf(written?.html) || text !== sameText(written!.plainText)) return
    // Formats that are still to be written take longer than an answer may.
    if (written!.laterFormats) channel.postMessage({ found: asked } satisfies Message)
    channel.postMessage({ found: asked, formats: allFormatsOf(written!) } satisfies Message)
  })
}

/**
 * Other programs keep the mark of what is pasted there: a letter with a table that was copied here holds more than that,
 * or other words by now, and is read as it is.
 *
 * Browsers keep the custom formats of copy events from commands that paste, and those of commands that copy from paste
 * events. The page that has made the copy still knows them.
 */
export async function withLostFormats(
  found: ClipboardReadResult,
  mimeTypes: readonly string[],
): Promise<ClipboardReadResult> {
  const mark = markOf(written?.html)
  const isFromHere = mark !== undefined && found.html.includes(mark)
  if (isFromHere && sameText(found.plainText) === sameText(written!.plainText)) {
    const known = withFormats(found, customFormatsOf(written!), mimeTypes)
    return written!.laterFormats
      ? { ...known, custom: withLater(known.custom, written!.laterFormats, mimeTypes) }
      : known
  }
  const foreign = /\sdata-vornhall-copy="[^"]*"/.exec(found.html)?.[0]
  if (isFromHere && foreign === mark) return { ...found, html: found.html.replaceAll(mark, '') }
  const isWhole = !foreign || Object.keys(found.custom).length > 0
  if (isWhole) return found
  const others = await formatsOfOtherPage(foreign, found.plainText)
  return withFormats(found, others.length > 0 ? others : await formatsInSystem(mimeTypes), mimeTypes)
}

/** The page that made the copy may be gone. Nobody is asked for the right to read more than a paste brings. */
async function formatsInSystem(mimeTypes: readonly string[]): Promise<readonly CustomFormat[]> {
  try {
    const { state } = await navigator.permissions.query({ name: 'clipboard-read' as PermissionName })
    if (state !== 'granted') return []
    const formats: CustomFormat[] = []
    for (const item of await navigator.clipboard.read()) {
      for (const mime of mimeTypes.map(normalizeMimeType)) {
        const type = `web ${mime}`
        if (item.types.includes(type)) formats.push({ mime, payload: await (await item.getType(type)).text() })
      }
    }
    return formats
  } catch {
    // What the paste brought is all there is.
    return []
  }
}

function formatsOfOtherPage(mark: string, text: string): Promise<readonly CustomFormat[]> {
  return new Promise((resolve) => {
    const channel = new BroadcastChannel(CHANNEL)
    const end = (answer: readonly CustomFormat[]) => {
      channel.close()
      resolve(answer)
    }
    let waiting = setTimeout(() => end([]), PATIENCE)
    channel.addEventListener('message', ({ data }: MessageEvent<Message>) => {
      if (data.found !== mark) return
      if (data.formats) return end(data.formats)
      clearTimeout(waiting)
      waiting = setTimeout(() => end([]), WRITING)
    })
    channel.postMessage({ asked: mark, text: sameText(text) } satisfies Message)
  })
}

/** Each is written when somebody reads it: most pastes take the first that they know. */
function withLater(
  custom: ClipboardReadResult['custom'],
  formats: readonly LaterFormat[],
  mimeTypes: readonly string[],
): ClipboardReadResult['custom'] {
  const all = { ...custom }
  for (const type of mimeTypes) {
    const format = formats.find(({ mime }) => normalizeMimeType(mime) === normalizeMimeType(type))
    if (!format || type in all) continue
    let text: string | undefined
    Object.defineProperty(all, type, { enumerable: true, get: () => (text ??= format.write()) })
  }
  return all
}

function withFormats(
  found: ClipboardReadResult,
  formats: readonly CustomFormat[],
  mimeTypes: readonly string[],
): ClipboardReadResult {
  const payloads = new Map(formats.map(({ mime, payload }) => [normalizeMimeType(mime), payload]))
  const own = mimeTypes.flatMap((type) => {
    const payload = payloads.get(normalizeMimeType(type))
    return payload === undefined ? [] : [[type, payload] as const]
  })
  return { ...found, custom: { ...Object.fromEntries(own), ...found.custom } }
}
