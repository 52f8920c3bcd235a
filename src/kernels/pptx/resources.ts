/*
 * Answers a request for a part of the package, given by its path or by a source part and a
 * relationship id, with what is known about it and its content. The request is first resolved to
 * an entry, which is then described by content type and browser support. If the caller accepts a
 * range and one is found, only that position is answered; otherwise the bytes are read, and
 * metafile sizes and facts about embedded objects are drawn from them. External relationships
 * yield information without content, and an unresolved request yields null.
 */
import { detectMetafileFormat } from '@/graphics/metafile'
import {
  CompoundFileReader,
  isCompoundFile,
  type OpenXmlPackage,
  readableBytes,
  readZip,
  resolveInternalRelationshipTarget,
  type ZipEntry,
} from '@/ooxml'
import type { PptxResource, PptxResourceInfo } from '@/presentation/model'
import { answeredBytes } from './answer-bytes'
import { defined } from './xml/element'

export interface ResourceRequest {
  /**
   * When given, this wins and the relationship fields are not looked at.
   */
  readonly path?: string
  /** A part and one of its relationships. */
  readonly sourcePath?: string
  readonly relId?: string
  readonly acceptBase64?: boolean
  readonly acceptSourceRange?: boolean
}

const TYPES: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  svg: 'image/svg+xml',
  bmp: 'image/bmp',
  tif: 'image/tiff',
  tiff: 'image/tiff',
  emf: 'image/x-emf',
  wmf: 'image/x-wmf',
  wdp: 'image/vnd.ms-photo',
  mp4: 'video/mp4',
  m4v: 'video/mp4',
  mov: 'video/quicktime',
  m4a: 'audio/mp4',
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
  ogg: 'audio/ogg',
  webm: 'video/webm',
  wmv: 'video/x-ms-wmv',
  wma: 'audio/x-ms-wma',
  avi: 'video/x-msvideo',
  asf: 'video/x-ms-asf',
}
/**
 * The pattern also matches the empty string, so exec finds something for any path; a name without
 * a dot comes back whole, as image does for media/image.
 */
const extensionOf = (path: string) => /[^./]*$/.exec(path)![0].toLowerCase()

const SHOWN = /^(?:png|jpe?g|gif|webp|svg|bmp)$/
const HIDDEN = /^(?:tiff?|emf|wmf|wdp)$/
const PLAYED = /^(?:mp4|m4v|m4a|mp3|wav|ogg|webm|mov)$/
const UNPLAYED = /^(?:wmv|wma|avi|asf)$/

/**
 * Undefined means that the extension is in neither list, which is different from a known no.
 */
const support = (extension: string, yes: RegExp, no: RegExp) =>
  yes.test(extension) ? true : no.test(extension) ? false : undefined

/** Some packages say of all their media only that they are bytes. */
function contentTypeOf(file: OpenXmlPackage, path: string): string {
  const told = file.contentType(path)
  const isTold = told && !/^(?:application|binary)\/(?:octet-stream|binary)$/i.test(told)
  // A specific declared type wins, then the extension's type, then the generic declared type, then
  // plain bytes.
  return isTold ? told : TYPES[extensionOf(path)] || told || 'application/octet-stream'
}

/** How large a metafile says that it is. */
function metafileInfo(bytes: Uint8Array): Partial<PptxResourceInfo> {
  const nativeImageFormat = detectMetafileFormat(bytes)
  if (!nativeImageFormat) return {}
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  if (nativeImageFormat === 'emf') {
    // Reads four little-endian numbers; a frame from 0 to 2540 is one inch and gives 96 pixels.
    const read = (from: number) => [0, 4, 8, 12].map((at) => view.getInt32(from + at, true))
    const [bounds, frame] = [read(8), read(24)]
    return {
      nativeImageFormat,
      // Frames count hundredths of a millimetre.
      nativeImageWidth: ((frame[2]! - frame[0]!) / 2540) * 96,
      nativeImageHeight: ((frame[3]! - frame[1]!) / 2540) * 96,
      nativeImageBounds: bounds,
      nativeImageFrame: frame,
    }
  }
  // Without this opening value and at least 22 bytes, no bounds are read and only the format is
  // told.
  if (bytes.length < 22 || view.getUint32(0, true) !== 0x9ac6cdd7) return { nativeImageFormat }
  const bounds = [6, 8, 10, 12].map((at) => view.getInt16(at, true))
  // A stored 0 would divide by zero, so 1440 takes its place. Bounds from 0 to 2880 at 1440 per
  // inch make 192 pixels.
  const perInch = view.getUint16(14, true) || 1440
  return {
    nativeImageFormat,
    nativeImageWidth: ((bounds[2]! - bounds[0]!) / perInch) * 96,
    nativeImageHeight: ((bounds[3]! - bounds[1]!) / perInch) * 96,
    nativeImageBounds: bounds,
    nativeImageFrame: bounds,
  }
}

export interface SourceRange {
  readonly start: number
  readonly end: number
}

/** Tells where a part stands in the source, if it stands there as it is. */
export type FindRange = (entry: ZipEntry) => SourceRange | undefined

/** A part with its content; null where there is none. */
export function readResource(
  file: OpenXmlPackage,
  request: ResourceRequest,
  findRange: FindRange,
): PptxResource | null {
  const { path, sourcePath, relId, acceptBase64, acceptSourceRange } = request
  let target = path
  if (target === undefined) {
    const relationship = file.loadRelationships(sourcePath ?? null).find(({ id }) => id === relId)
    if (!relationship) return null
    if (relationship.isExternal) {
      // Only http and https addresses are passed on; other external targets are reported as
      // external without a url.
      const url = /^https?:/i.test(relationship.target) ? relationship.target : undefined
      return { info: defined({ targetMode: 'External', url }) }
    }
    target = relationship.partPath ?? missingTarget(sourcePath, relationship.target)
  }
  const entry = target === undefined ? undefined : file.get(target.replace(/^\/+/, ''))
  if (!entry || entry.isDirectory) return null
  const extension = extensionOf(entry.name)
  const info: PptxResourceInfo = defined({
    path: entry.name,
    contentType: contentTypeOf(file, entry.name),
    browserSupportedImage: support(extension, SHOWN, HIDDEN),
    browserSupportedMedia: support(extension, PLAYED, UNPLAYED),
  })
  // Asked before the content is read, so an answer with a range saves the reading, and for that
  // reason has no metafile size or object metadata.
  const range = acceptSourceRange ? findRange(entry) : undefined
  if (range) return { info, sourceRange: range }
  const bytes = readableBytes(entry)
  const isMetafile = extension === 'emf' || extension === 'wmf'
  const metadata = objectMetadata(entry.name, info.contentType!, bytes)
  return {
    info: isMetafile ? { ...info, ...metafileInfo(bytes) } : info,
    ...answeredBytes(bytes, acceptBase64),
    ...(metadata && { metadata }),
  }
}

function missingTarget(sourcePath: string | undefined, target: string): string | undefined {
  // A target that cannot be resolved counts as missing, so the request ends in null instead of an
  // exception.
  try {
    return resolveInternalRelationshipTarget(sourcePath ?? null, target)
  } catch {
    return undefined
  }
}

/** For sources that are held whole. */
export const rangesIn =
  (source: Uint8Array): FindRange =>
  (entry) => {
    const { method, chunks } = entry.pack()
    const [chunk] = chunks
    // Method 0 means stored without compression. Only a single chunk that is a view on the
    // source's own buffer has a position there.
    if (method !== 0 || chunks.length !== 1 || chunk!.buffer !== source.buffer) return undefined
    // Offsets are counted within the buffer, so the source's own start is taken off: 1500 less 500
    // is 1000, and 200 bytes then end before 1200.
    const start = chunk!.byteOffset - source.byteOffset
    return { start, end: start + chunk!.length }
  }

/**
 * The first match wins, on content type and path together; what matches nothing is called a
 * package.
 */
const KINDS: readonly [RegExp, string][] = [
  [/spreadsheet|excel/i, 'workbook'],
  [/wordprocessing|msword/i, 'document'],
  [/presentation|powerpoint/i, 'presentation'],
  [/oleObject/i, 'ole'],
  [/activeX|control/i, 'control'],
]

/** What is known about an embedded object without opening it in its program. */
function objectMetadata(path: string, contentType: string, bytes: Uint8Array): PptxResource['metadata'] {
  // The added slash lets a path that begins with the folder match as well.
  if (!/\/(?:embeddings|activeX)\//i.test(`/${path}`)) return undefined
  const facts = {
    kind: KINDS.find(([types]) => types.test(`${contentType} ${path}`))?.[1] ?? 'package',
    path,
    contentType,
    sizeBytes: bytes.length,
  }
  try {
    if (isCompoundFile(bytes)) return { ...facts, ...compoundMetadata(bytes) }
    if (bytes[0] === 0x50 && bytes[1] === 0x4b) return { ...facts, ...packageMetadata(bytes) }
  } catch {
    // A damaged object is still one that can be handed out.
  }
  return facts
}

function packageMetadata(bytes: Uint8Array) {
  const entries = readZip(bytes)
  const has = (folder: string) => [...entries.keys()].some((name) => name.startsWith(folder))
  const workbook = entries.get('xl/workbook.xml')
  const text = workbook ? new TextDecoder().decode(workbook.bytes()) : ''
  // The word boundary keeps the enclosing sheets element out, and a namespace prefix is allowed.
  const sheetNames = Array.from(text.matchAll(/<(?:\w+:)?sheet\b[^>]*\sname="([^"]*)"/g), ([, name]) => name!)
  return defined({
    packageType: has('xl/') ? 'xlsx' : has('word/') ? 'docx' : has('ppt/') ? 'pptx' : 'zip',
    zipEntryCount: entries.size,
    sheetCount: workbook ? sheetNames.length : undefined,
    sheetNames: workbook ? sheetNames : undefined,
  })
}

/** Texts in these streams are counted and end with a zero. */
function countedTexts(bytes: Uint8Array, from: number, count: number): string[] {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const texts: string[] = []
  for (let at = from; texts.length < count && at + 4 <= bytes.length;) {
    const length = view.getUint32(at, true)
    // A count that runs past the end stops the reading; texts found so far are kept.
    if (at + 4 + length > bytes.length) break
    texts.push(new TextDecoder('windows-1252').decode(bytes.subarray(at + 4, at + 4 + length)).replace(/\0.*$/s, ''))
    // Moves on by the count and not by the first zero: a text of 5 bytes counted at 28 fills 32 to
    // 36, and the next count is at 37.
    at += 4 + length
  }
  return texts
}

function compoundMetadata(bytes: Uint8Array) {
  const reader = CompoundFileReader.open(bytes)
  // Type 1 is counted as a storage and type 2 as a stream; entries of other types are left out.
  const used = reader.entries.filter(({ type }) => type === 1 || type === 2)
  const names = (type: number) => used.filter((one) => one.type === type).map(({ name }) => name)
  const [root] = reader.entries
  const classId = root && [...root.classId].map((byte) => byte.toString(16).padStart(2, '0')).join('')
  const stream = (name: string) => (reader.exists(name) ? reader.readStream(name) : undefined)
  const description = stream('\u0001CompObj')
  const [userType, clipboardFormat, progId] = description ? countedTexts(description, 28, 3) : []
  const native = stream('\u0001Ole10Native')
  const [label, fileName, command] = native ? nativeTexts(native) : []
  return defined({
    oleEntryCount: used.length,
    oleStreamCount: names(2).length,
    oleStorageCount: names(1).length,
    oleStreamNames: names(2),
    oleStorageNames: names(1),
    oleHasCompObj: description !== undefined,
    oleHasOle10Native: native !== undefined,
    oleCompObjUserType: userType || undefined,
    oleCompObjClipboardFormat: clipboardFormat || undefined,
    oleCompObjProgId: progId || undefined,
    ole10NativeLabel: label || undefined,
    ole10NativeFileName: fileName || undefined,
    ole10NativeCommand: command || undefined,
    ole10NativeDataSize:
      native && native.length >= 4 ? new DataView(native.buffer, native.byteOffset).getUint32(0, true) : undefined,
    oleRootClsid: classId && !/^0*$/.test(classId) ? classId : undefined,
  })
}

/**
 * Two zero-terminated texts are followed, after four skipped bytes, by a counted one. A missing
 * zero ends the reading with the texts found so far, and the caller leaves out the rest.
 */
function nativeTexts(bytes: Uint8Array): string[] {
  const texts: string[] = []
  let at = 6
  for (let count = 0; count < 2; count++) {
    const end = bytes.indexOf(0, at)
    if (end < 0) return texts
    texts.push(new TextDecoder('windows-1252').decode(bytes.subarray(at, end)))
    at = end + 1
  }
  return [...texts, ...countedTexts(bytes, at + 4, 1)]
}
