import { withHandsHeld } from '@/ui/base'
import { yieldToPage } from '@/core/artifacts'
import { customFormatsOf, emptyReadResult, isMetafileType, normalizeMimeType, unmarkedPage } from './clipboard-content'
import type { ClipboardContent, ClipboardReadResult } from './clipboard-content'
import { writeClipboardContentToTransfer } from './event-data'
import { forgetCopy, keepCopy, keptCopy } from './kept-copy'
import { copyArrived, pasteAfter } from './late-copy'
import { hasVectorPictures, withDrawnPictures } from './vector-pictures'
import { isLastCopy, rememberCopy, withLostFormats } from './written-copy'

/** Formats of our own pass through the system under this word, which browsers demand. */
const webFormat = (mime: string) => `web ${normalizeMimeType(mime)}`
const withoutWeb = (type: string) => normalizeMimeType(type.trim().replace(/^web\s+/i, ''))

/** Absent where the page isn't served safely, whatever the type says. */
const platformClipboard = (): Partial<Clipboard> | undefined => globalThis.navigator?.clipboard

/** Letters that are encoded at once: the page lives on between the parts of long texts. */
const ENCODED_AT_ONCE = 2 ** 20

const blobOf = (text: string, type: string): Blob | Promise<Blob> =>
  text.length > ENCODED_AT_ONCE ? encodeInSteps(text, type) : new Blob([text], { type })

async function encodeInSteps(text: string, type: string): Promise<Blob> {
  const parts: Blob[] = []
  for (let start = 0, end = 0; start < text.length; start = end) {
    end = start + ENCODED_AT_ONCE
    // Both halves of a character outside the basic plane stay together.
    if (/[\uD800-\uDBFF]/.test(text.charAt(end - 1))) end++
    parts.push(new Blob([text.slice(start, end)]))
    await yieldToPage()
  }
  return new Blob(parts, { type })
}

/** Sharp on paper, and not too large where pictures are shown by their pixels. */
const DENSITY = 2

async function pageWithShownPictures(html: string): Promise<Blob> {
  const drawn = await withDrawnPictures({ html }, DENSITY).catch(() => ({ html }))
  return blobOf(drawn.html, 'text/html')
}

const pageOf = (html: string) => (hasVectorPictures({ html }) ? pageWithShownPictures(html) : blobOf(html, 'text/html'))

/**
 * Offers the content to the system with everything it has, then with less until the system takes it. False when it
 * takes nothing; the next paste on this page then gets this copy. What `isCut` is taken out of its document right after
 * this: what is typed and pressed meanwhile comes after that.
 */
export function writeSystemClipboard(content: ClipboardContent, isCut = false): Promise<boolean> {
  const writing = isCut ? withHandsHeld(() => write(content)) : write(content)
  const isPictureAlone = !content.plainText && !content.html && !!content.binaryFormats?.length
  if (isPictureAlone) pasteAfter(writing, readSystemClipboard)
  return writing
}

async function write(content: ClipboardContent): Promise<boolean> {
  forgetCopy()
  const isTaken = (await offerToSystem(content)) || copyByCommand(content)
  if (!isTaken) keepCopy(content)
  return isTaken
}

/**
 * Copies as the keys do. Browsers allow that after a click or a key also where they offer no clipboard: on pages that
 * aren't served safely, and in frames whose page doesn't grant it.
 */
function copyByCommand(content: ClipboardContent): boolean {
  if (typeof document === 'undefined') return false
  let isWritten = false
  const write = (event: ClipboardEvent) => {
    // Else the editor would answer with what is selected.
    event.stopImmediatePropagation()
    event.preventDefault()
    isWritten = writeClipboardContentToTransfer(event.clipboardData, content)
  }
  window.addEventListener('copy', write, { capture: true })
  try {
    return document.execCommand('copy') && isWritten
  } finally {
    window.removeEventListener('copy', write, { capture: true })
  }
}

/** The event of a copy can't wait until vector pictures are drawn, turned photos among them, which mails don't show. */
export async function offerShownPictures(content: ClipboardContent): Promise<void> {
  const { html = '' } = content
  if (!platformClipboard() || !hasVectorPictures({ html })) return
  const drawn = await withDrawnPictures({ ...content, html }, DENSITY)
  // Something else may have been copied meanwhile.
  if (isLastCopy(content)) await offerToSystem(drawn)
}

/** As `writeSystemClipboard`, for a copy that the system has in a plainer form already. */
export async function offerToSystem(content: ClipboardContent): Promise<boolean> {
  const clipboard = platformClipboard()
  if (!clipboard) return false
  rememberCopy(content)
  if (typeof ClipboardItem === 'function' && clipboard.write) {
    const base: Record<string, Blob | Promise<Blob>> = { 'text/plain': blobOf(content.plainText, 'text/plain') }
    if (content.html !== undefined && content.html !== null) base['text/html'] = pageOf(unmarkedPage(content.html))
    const custom = customFormatsOf(content)
      .filter(({ mime, payload }) => normalizeMimeType(mime) && payload !== undefined && payload !== null)
      .map(({ mime, payload }) => [webFormat(mime), blobOf(payload, normalizeMimeType(mime))] as const)
    const binary = (content.binaryFormats ?? [])
      .map(({ mime, data }) => [normalizeMimeType(mime), data] as const)
      .filter(([mime]) => mime && mime !== 'text/plain' && mime !== 'text/html')
    const images = binary.filter(([mime]) => /^image\/(?:png|jpeg|gif|webp)$/.test(mime))
    const attempts = [
      { ...base, ...Object.fromEntries(custom), ...Object.fromEntries(binary) },
      ...(images.length ? [{ ...base, ...Object.fromEntries(images) }] : []),
      ...(custom.length + binary.length > 0 ? [base] : []),
    ]
    for (const formats of attempts) {
      if (await succeeds(() => clipboard.write!([new ClipboardItem(formats)]))) return true
    }
  }
  return clipboard.writeText ? succeeds(() => clipboard.writeText!(content.plainText)) : false
}

async function succeeds(write: () => Promise<void>): Promise<boolean> {
  try {
    await write()
    return true
  } catch {
    // The answer says so; the next form has its turn.
    return false
  }
}

const statusOf = (failure: unknown): 'denied' | 'failed' =>
  failure instanceof Error && /^(?:NotAllowedError|SecurityError)$/.test(failure.name) ? 'denied' : 'failed'

/**
 * What lies on the system's clipboard, with the given custom formats. Never fails: the read status tells. Browsers may ask
 * people first; what is typed and pressed until they answer comes after what is pasted.
 */
export async function readSystemClipboard(mimeTypes: readonly string[] = []): Promise<ClipboardReadResult> {
  const kept = keptCopy(mimeTypes)
  if (kept) return kept
  const clipboard = platformClipboard()
  if (!clipboard) return { ...emptyReadResult, readStatus: 'unavailable' }
  return withHandsHeld(async () => {
    await copyArrived()
    return read(clipboard, mimeTypes)
  })
}

async function read(clipboard: Partial<Clipboard>, mimeTypes: readonly string[]): Promise<ClipboardReadResult> {
  const readText = async () => (clipboard.readText ? clipboard.readText() : '')
  if (!clipboard.read) {
    try {
      return { ...emptyReadResult, plainText: await readText(), readStatus: 'unavailable' }
    } catch (failure) {
      return { ...emptyReadResult, readStatus: statusOf(failure) }
    }
  }
  const found = { plainText: '', html: '', custom: {} as Record<string, string>, images: [] as Blob[] }
  try {
    const requested = new Map(mimeTypes.map((type) => [withoutWeb(type), type]))
    for (const item of await clipboard.read()) await gather(item, requested, found)
    return await withLostFormats({ ...found, readStatus: 'success' }, mimeTypes)
  } catch (failure) {
    let readStatus = statusOf(failure)
    let plainText = ''
    try {
      plainText = await readText()
    } catch (textFailure) {
      if (readStatus !== 'denied') readStatus = statusOf(textFailure)
    }
    return { ...found, plainText, readStatus }
  }
}

async function gather(
  item: ClipboardItem,
  requested: ReadonlyMap<string, string>,
  found: { plainText: string; html: string; custom: Record<string, string>; images: Blob[] },
): Promise<void> {
  const textOf = async (type: string) => (await item.getType(type)).text()
  for (const type of item.types) {
    const mime = withoutWeb(type)
    if (mime === 'text/plain' && !found.plainText) found.plainText = await textOf(type)
    else if (mime === 'text/html' && !found.html) found.html = await textOf(type)
    else if (!mime.startsWith('image/') && !isMetafileType(mime)) {
      const written = requested.get(mime)
      if (written !== undefined && !Object.hasOwn(found.custom, written)) found.custom[written] = await textOf(type)
    }
  }
  const picture = bestPicture(item.types)
  if (!picture) return
  const blob = await item.getType(picture)
  found.images.push(blob.type ? blob : new Blob([blob], { type: withoutWeb(picture) }))
}

const PICTURES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif', 'image/svg+xml']

/** All pictures of an item show the same; a metafile only when there is nothing else. */
function bestPicture(types: readonly string[]): string | undefined {
  const rank = (type: string) => {
    const mime = withoutWeb(type)
    const known = PICTURES.indexOf(mime)
    return isMetafileType(mime) ? PICTURES.length + 1 : known < 0 ? PICTURES.length : known
  }
  return types
    .filter((type) => withoutWeb(type).startsWith('image/') || isMetafileType(withoutWeb(type)))
    .toSorted((a, b) => rank(a) - rank(b))[0]
}
