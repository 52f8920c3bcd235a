/*
 * Rebuilds the index of a package from the paths that are left. Folders are inferred from the
 * parts found in them, each gets a document part if it has no readable one, and the root part
 * comes last. Pages are listed by path alone and are not opened here.
 */
import { escapeXml10Attribute, escapeXml10Text } from '@/ooxml'
import type { OfdPackage } from './package'

/**
 * The first group is the folder with its slash, "Doc_0/" for "Doc_0/Pages/Page_2/Content.xml", and
 * empty for a document at the top.
 */
const pageOrDocument = /^(.*?\/|)(?:Pages\/[^/]+\/Content|Document)\.xml$/

/**
 * Names the documents and pages that are there. Most programs write the parts that do so last: a file that was cut off
 * has lost them.
 */
export function mendLostEnd(files: OfdPackage): void {
  const { paths } = files
  if (paths.some((path) => /^encryptions?\.xml$/i.test(path))) return
  const folders = new Set(paths.flatMap((path) => pageOrDocument.exec(path)?.[1] ?? []))
  const roots = [...folders].map((folder) => `${folder}Document.xml`)
  // A part that is present but can't be parsed also yields no element, so it is replaced like an
  // absent one.
  for (const path of roots) if (!files.findElement(path)) mend(files, path, documentOf(paths, path))
  if (roots.length && !files.findElement('OFD.xml')) {
    const bodies = roots.map((path) => `<DocBody><DocRoot>${escapeXml10Text(`/${path}`)}</DocRoot></DocBody>`)
    mend(files, 'OFD.xml', `<OFD>${bodies.join('')}</OFD>`)
  }
}

function documentOf(paths: readonly string[], root: string): string {
  const folder = root.slice(0, root.lastIndexOf('/') + 1)
  const within = paths.filter((path) => path.startsWith(folder)).map((path) => path.slice(folder.length))
  const resources = within.filter((path) => /^(?:Public|Document)Res\.xml$/i.test(path))
  // Numeric sorting puts Page_2 before Page_10, whatever the order of entries in the package.
  const pages = within
    .filter((path) => /^Pages\/[^/]+\/Content\.xml$/i.test(path))
    .toSorted((one, other) => one.localeCompare(other, 'en', { numeric: true }))
  const listed = pages.map((path, index) => `<Page ID="${index + 1}" BaseLoc="${escapeXml10Attribute(path)}"/>`)
  const shared = resources.map((path) => `<PublicRes>${path}</PublicRes>`)
  return `<Document><CommonData>${shared.join('')}</CommonData><Pages>${listed.join('')}</Pages></Document>`
}

const mend = (files: OfdPackage, path: string, markup: string) => files.mend(path, new TextEncoder().encode(markup))
