/*
 * Leads from OFD.xml to the parts of a document: its root part, pages, attachments and resources.
 * documentBodies reads the entry point, documentPath picks the root part of one body, and the
 * remaining functions work from that path and its root element. Locations are relative to the part
 * in which they stand, so paths travel along with elements. A package without a root or an unknown
 * document throws a KernelFailure, while absent optional entries merely shorten the lists.
 */
import { KernelFailure } from '../../frame'
import { attribute, booleanOf, child, children, childText, elementsOf, type OfdElement } from './markup'
import { type OfdPackage, resolvePath } from './package'

export interface PageEntry {
  readonly id: string
  readonly path: string
}

export interface AttachmentEntry {
  readonly id: string
  readonly name: string
  readonly path: string
  readonly mediaType?: string
}

const rootPath = 'OFD.xml'

export function documentBodies(files: OfdPackage): readonly OfdElement[] {
  const root = files.findElement(rootPath)
  if (!root) {
    // Without OFD.xml, a top-level encryption.xml or encryptions.xml, in any case, tells an
    // encrypted document from a file of another kind.
    const isEncrypted = files.paths.some((path) => /^encryptions?\.xml$/i.test(path))
    if (isEncrypted) throw new KernelFailure('Encrypted', 'This OFD document is encrypted.')
    throw new KernelFailure('InvalidPackage', 'The file is not an OFD document.')
  }
  return children(root, 'DocBody')
}

/** The document's root part: of the version asked for, else of the current one, else of the only one. */
export function documentPath(files: OfdPackage, index: number, version?: string | number): string {
  const body = documentBodies(files)[index]
  const versions = children(child(body, 'Versions'), 'Version')
  const wanted = version === undefined ? undefined : String(version)
  // The version asked for is compared as text with both ID and Index, so the number 2 matches "2".
  // The first match wins.
  const chosen = versions.find((entry) =>
    wanted === undefined
      ? booleanOf(attribute(entry, 'Current'), false)
      : attribute(entry, 'ID') === wanted || attribute(entry, 'Index') === wanted,
  )
  // A version that was asked for and isn't there is an error, not a reason to open another one.
  // With none asked for and none marked current, the DocRoot of the body serves below.
  if (!body || (wanted !== undefined && !chosen)) throw unknownDocument()
  const versionPath = chosen && resolvePath(rootPath, attribute(chosen, 'BaseLoc') ?? '')
  // The DocRoot of a version is relative to the version's own file, that of the body to OFD.xml. A
  // version file without one falls back to the body.
  const ofVersion = versionPath && childText(files.findElement(versionPath), 'DocRoot')
  const path = ofVersion ? resolvePath(versionPath, ofVersion) : resolvePath(rootPath, childText(body, 'DocRoot'))
  if (!path) throw unknownDocument()
  return path
}

const unknownDocument = () => new KernelFailure('NotFound', 'Unknown OFD document.')

/** Their root parts, without those that are missing. */
export const pagesOf = (path: string, root: OfdElement | undefined): PageEntry[] =>
  children(child(root, 'Pages'), 'Page').flatMap((page) => {
    // Pages without a location are left out, so positions in the result count only the others.
    const location = attribute(page, 'BaseLoc')
    return location ? [{ id: attribute(page, 'ID') ?? '', path: resolvePath(path, location) }] : []
  })

export function attachmentsOf(files: OfdPackage, path: string, root: OfdElement | undefined): AttachmentEntry[] {
  const location = childText(root, 'Attachments')
  if (!location) return []
  const listPath = resolvePath(path, location)
  return children(files.findElement(listPath), 'Attachment').flatMap((entry) => {
    const file = childText(entry, 'FileLoc')
    // An attachment counts as visible unless its attribute says otherwise.
    if (!file || !booleanOf(attribute(entry, 'Visible'), true)) return []
    const format = attribute(entry, 'Format')?.trim().toLowerCase()
    // Without a Name the last segment of the location is shown: "files/a.pdf" gives "a.pdf". A
    // missing or blank Format leaves mediaType out altogether.
    return [
      {
        id: attribute(entry, 'ID') ?? '',
        name: attribute(entry, 'Name') ?? file.split('/').at(-1)!,
        path: resolvePath(listPath, file),
        ...(format && { mediaType: format }),
      },
    ]
  })
}

/** What the package holds, in short. */
export const describe = (files: OfdPackage) =>
  documentBodies(files).map((_, index) => {
    // No version is passed, so each body is described by its current one. A failure in one body
    // fails the whole call.
    const path = documentPath(files, index)
    const root = files.findElement(path)
    return { path, pages: pagesOf(path, root), attachments: attachmentsOf(files, path, root) }
  })

/** The parts that describe fonts, pictures and colours of a document and its pages. */
export function resourceParts(files: OfdPackage, index: number, version?: string): string[] {
  const path = documentPath(files, index, version)
  const root = files.findElement(path)
  const templates = commonData(root, 'TemplatePage').map((template) => attribute(template, 'BaseLoc') ?? '')
  // Template pages can name resources of their own just as pages do, so they are searched in the
  // same way.
  const pages = [...pagesOf(path, root).map((page) => page.path), ...templates.map((page) => resolvePath(path, page))]
  // Parts of the document come before those of pages, public ones first. A part that several pages
  // name appears several times.
  return [
    ...partsOf(path, [...commonData(root, 'PublicRes'), ...commonData(root, 'DocumentRes')]),
    ...pages.flatMap((page) => partsOf(page, children(files.findHead(page), 'PageRes'))),
  ]
}

/**
 * The location is the text inside the reference, relative to the part that holds it; blank
 * references are skipped.
 */
export const partsOf = (from: string, references: readonly OfdElement[]): string[] =>
  references.flatMap((reference) => {
    const location = reference.nodes.join('').trim()
    return location ? [resolvePath(from, location)] : []
  })

/** Elements that stand in a part's common data, in the order of the file. */
export const commonData = (root: OfdElement | undefined, name: string): OfdElement[] =>
  elementsOf(child(root, 'CommonData')).filter(({ local }) => local === name)
