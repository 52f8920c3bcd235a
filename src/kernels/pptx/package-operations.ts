/*
 * Lists, reads and changes the files of a package without reading it as a deck, and tells its MIME
 * type from the content type of its main part. Changes run in order on a single PackageEditor,
 * each checked before it is made. The new bytes are made only after the last one, so a refused
 * change yields no package at all.
 */
import {
  decodeBase64,
  decodeXmlBytes,
  namedLinks,
  normalizePackagePartPath,
  OpenXmlPackage,
  PackageEditor,
  scanOfficePartXml,
} from '@/ooxml'
import { KernelFailure } from '@/kernels/frame'
import type { PptxFileMutation } from '@/presentation/model'
import { answeredBytes } from './answer-bytes'

const MAIN = 'application/vnd.openxmlformats-officedocument.presentationml'
const MACROS = 'application/vnd.ms-powerpoint'

/** Types of the main part, and what the whole file then is. */
const PRESENTATIONS: Readonly<Record<string, string>> = {
  [`${MAIN}.presentation.main+xml`]: `${MAIN}.presentation`,
  [`${MAIN}.template.main+xml`]: `${MAIN}.template`,
  [`${MAIN}.slideshow.main+xml`]: `${MAIN}.slideshow`,
  [`${MACROS}.presentation.macroEnabled.main+xml`]: `${MACROS}.presentation.macroEnabled.12`,
  [`${MACROS}.template.macroEnabled.main+xml`]: `${MACROS}.template.macroEnabled.12`,
  [`${MACROS}.slideshow.macroEnabled.main+xml`]: `${MACROS}.slideshow.macroEnabled.12`,
}

/** The MIME type of a presentation package; nothing for any other file. */
export function presentationMime(bytes: Uint8Array): string | undefined {
  try {
    const file = new OpenXmlPackage(bytes)
    return file.mainPart === undefined ? undefined : PRESENTATIONS[file.contentType(file.mainPart)]
  } catch {
    // Bytes that can't be opened as a package count as any other file, so callers get undefined
    // and need no handling of errors.
    return undefined
  }
}

export interface WorkspaceRequest {
  readonly operation: 'packageFiles' | 'packageOverlay'
  /**
   * Matters only for 'packageFiles', where anything but 'read' answers the list.
   */
  readonly action?: 'list' | 'read'
  readonly path?: string
  readonly mutations?: readonly PptxFileMutation[]
  readonly acceptBase64?: boolean
}

/**
 * Whatever the normalizing throws becomes an InvalidRequest with the same message. Paths of
 * requests pass through here before they are looked up.
 */
function checkedPath(path: unknown): string {
  try {
    return normalizePackagePartPath(path)
  } catch (cause) {
    const message = cause instanceof Error ? cause.message : String(cause)
    throw new KernelFailure('InvalidRequest', message, undefined, { cause })
  }
}

const missing = (path: string) => new KernelFailure('NotFound', `The package has no file "${path}".`)

export function runPackageOperation(bytes: Uint8Array, request: WorkspaceRequest): unknown {
  const file = new OpenXmlPackage(bytes)
  if (request.operation === 'packageOverlay') {
    return answeredBytes(changeFiles(file, request.mutations ?? []), request.acceptBase64)
  }
  if (request.action === 'read') {
    const path = checkedPath(request.path)
    const entry = file.get(path)
    // A directory has an entry but no content to answer, so it counts as not found.
    if (!entry || entry.isDirectory) throw missing(path)
    return answeredBytes(entry.bytes(), request.acceptBase64)
  }
  return [...file.entries.values()].map(({ name, isDirectory }) => ({ path: name, directory: isDirectory }))
}

/**
 * Content types by extension for files that are new in the package; any other extension becomes
 * application/octet-stream.
 */
const XML_TYPES: Readonly<Record<string, string>> = {
  xml: 'application/xml',
  rels: 'application/vnd.openxmlformats-package.relationships+xml',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  svg: 'image/svg+xml',
  txt: 'text/plain',
  json: 'application/json',
  vml: 'application/vnd.openxmlformats-officedocument.vmlDrawing',
}

/** Other programs refuse a file with a single part that isn't well-formed. */
function checkMarkup(path: string, content: Uint8Array): void {
  if (!/\.(?:xml|rels)$/i.test(path)) return
  // Serves the scanner as its callback and the catch below for other errors. Since it throws
  // inside the try block, its own failure arrives in that catch, which must pass it on unchanged
  // or the message would be wrapped twice.
  const refuse = (message: string, cause?: unknown): never => {
    throw new KernelFailure('InvalidRequest', `The file is no sound XML. ${message}`, undefined, { cause })
  }
  try {
    scanOfficePartXml(decodeXmlBytes(content), path, refuse)
  } catch (error) {
    if (error instanceof KernelFailure) throw error
    refuse(error instanceof Error ? error.message : String(error), error)
  }
}

/** The package with its files changed in this order. It fails whole. */
export function changeFiles(file: OpenXmlPackage, mutations: readonly PptxFileMutation[]): Uint8Array {
  const editor = new PackageEditor(file, undefined)
  for (const mutation of mutations) {
    const path = checkedPath(mutation.path)
    if (mutation.kind === 'delete') {
      // Without a policy the strictest one holds: any reference prevents the deletion.
      deleteFile(editor, path, mutation.referencePolicy ?? 'require-unreferenced')
      continue
    }
    const exists = editor.has(path)
    // 'add' demands that the file is absent and 'write' that it is there; without either, the file
    // is created or replaced.
    if (mutation.operation === 'add' && exists) {
      throw new KernelFailure('InvalidRequest', `The package already has a file "${path}".`)
    }
    if (mutation.operation === 'write' && !exists) throw missing(path)
    const content =
      mutation.base64 === undefined ? Uint8Array.from(mutation.bytes ?? []) : decodeBase64(mutation.base64)
    checkMarkup(path, content)
    // A new part needs a content type, while a replaced one keeps its own. The list of types
    // itself has none.
    if (!exists && path !== '[Content_Types].xml') {
      // "ppt/media/a.PNG" gives "png", whose type is declared for the extension. A name without an
      // extension gets a type for its path alone.
      const extension = /\.([^./]+)$/.exec(path)?.[1]!.toLowerCase()
      const type = XML_TYPES[extension ?? ''] ?? 'application/octet-stream'
      if (extension === undefined) editor.setContentType(path, type)
      else editor.ensureDefaultType(extension, type)
    }
    editor.write(path, content)
  }
  return editor.finish()
}

/** The part whose relationships a file lists; empty for those of the package. */
function ownerOfRelationships(path: string): string | undefined {
  // "ppt/slides/_rels/slide1.xml.rels" gives "ppt/slides/slide1.xml", and "_rels/.rels" gives an
  // empty string. Any other path gives undefined, so callers must tell undefined from empty.
  const [, folder, name] = /^(.*?)_rels\/([^/]*)\.rels$/i.exec(path) ?? []
  return name === undefined ? undefined : `${folder}${name}`
}

function deleteFile(editor: PackageEditor, path: string, policy: string): void {
  if (path === '[Content_Types].xml') {
    throw new KernelFailure('InvalidRequest', 'The list of content types cannot be deleted.')
  }
  if (!editor.has(path)) throw missing(path)
  const owner = ownerOfRelationships(path)
  // Relationships can go only after the part they belong to, and those of the package not at all,
  // unless the policy is 'none'.
  if (policy !== 'none' && owner !== undefined && (owner === '' || editor.has(owner))) {
    throw new KernelFailure('InvalidRequest', `"${path}" cannot be deleted: ${owner || 'the package'} needs it.`)
  }
  // A relationship can go with the file, but not what the markup of a part says of it.
  const isNamed = ({ source, id }: { readonly source: string | null; readonly id: string }) =>
    source === null ? isMain(editor, path) : namedLinks(editor.text(source) ?? '').has(id)
  // 'none' doesn't look for references, 'orphan-cleanup' counts those that are really named, and
  // the default counts all of them.
  const all = policy === 'none' ? [] : editor.referencesTo(path)
  const references = policy === 'orphan-cleanup' ? all.filter(isNamed) : all
  if (references.length > 0) {
    const by = references.map(({ source }) => source ?? 'the package').join(', ')
    throw new KernelFailure('InvalidRequest', `"${path}" cannot be deleted while ${by} refers to it.`)
  }
  if (policy === 'orphan-cleanup') editor.removeWhole(path)
  else editor.remove(path)
}

/**
 * Of the parts that the package itself refers to, only the main one is held fast under
 * 'orphan-cleanup'; others can go along with their relationship.
 */
const isMain = (editor: PackageEditor, path: string): boolean => editor.contentType(path) in PRESENTATIONS
