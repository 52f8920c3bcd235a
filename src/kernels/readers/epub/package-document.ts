import { KernelFailure } from '../../frame'
import type { BookFiles, BookItem, SpineItem } from './book-files'
import { readContents, type ContentsEntry } from './contents'
import { findAll, findFirst, readMarkup, resolveEntry, type MarkupElement } from './markup'

/** All that a reader needs to know of a book before its first page. */
export interface BookRecord {
  readonly manifest: readonly BookItem[]
  readonly spine: readonly SpineItem[]
  readonly metadata: Readonly<
    Record<'identifier' | 'title' | 'language' | 'author' | 'publisher' | 'date' | 'description', string>
  >
  readonly toc: readonly ContentsEntry[]
  readonly coverHref?: string
  readonly layout: 'pre-paginated' | 'reflowable'
  readonly direction?: 'rtl' | 'ltr'
  /** Chapters, pictures or the list of them are missing, as when a download broke off. */
  readonly isIncomplete: boolean
}

const words = (text = ''): string[] => text.split(/\s+/).filter(Boolean)

export function readBook(files: BookFiles): BookRecord {
  const packagePath = findPackageDocument(files) ?? ''
  const source = packagePath && files.text(packagePath)
  const document = readMarkup(source || packageFor(files))
  const metadata = findFirst(document, 'metadata') ?? document
  const manifest = readManifest(document, source ? packagePath : '', files)
  const spineElement = findFirst(document, 'spine')
  const spine = readSpine(spineElement, manifest, files)
  if (spine.length === 0) throw unreadable()

  const progression = spineElement?.attributes['page-progression-direction']
  const direction = progression === 'rtl' || progression === 'ltr' ? progression : undefined
  const coverHref = findCover(document, metadata, manifest, packagePath, files)
  const value = (name: string) => findFirst(metadata, name)?.text ?? ''
  return {
    manifest,
    spine,
    metadata: {
      identifier: uniqueIdentifier(document, metadata),
      title: value('title'),
      language: value('language'),
      author: findAll(metadata, 'creator')
        .map(({ text }) => text)
        .filter(Boolean)
        .join(', '),
      publisher: value('publisher'),
      date: value('date'),
      description: value('description'),
    },
    toc: readContents({ manifest, spine, files, tocId: spineElement?.attributes.toc }),
    ...(coverHref && { coverHref }),
    layout: isFixedLayout(metadata, files) ? 'pre-paginated' : 'reflowable',
    ...(direction && { direction }),
    isIncomplete: !source || manifest.some(({ href }) => !files.resolve(href)),
  }
}

const unreadable = () => new KernelFailure('InvalidPackage', 'This EPUB holds no readable chapters.')

/** Often it stands at the end of the file, and is missing when a download broke off: the chapters are there all the same. */
function packageFor({ names }: BookFiles): string {
  const typeOf = (name: string) => {
    if (/\.x?html?$/i.test(name)) return 'application/xhtml+xml'
    return /\.(?:jpe?g|png|gif|webp|svg)$/i.test(name) ? 'image/*' : ''
  }
  const listed = names.flatMap((name, index) => {
    const [type, href] = [typeOf(name), name.split('/').map(encodeURIComponent).join('/')]
    return type ? [{ type, href, id: `f${index}` }] : []
  })
  const items = listed.map(({ id, href, type }) => `<item id="${id}" href="${href}" media-type="${type}"/>`)
  const chapters = listed.filter(({ type }) => !type.startsWith('image')).map(({ id }) => `<itemref idref="${id}"/>`)
  return `<package><manifest>${items.join('')}</manifest><spine>${chapters.join('')}</spine></package>`
}

function findPackageDocument(files: BookFiles): string | undefined {
  const container = files.text('META-INF/container.xml')
  const roots = container ? findAll(readMarkup(container), 'rootfile') : []
  const named = roots.map(({ attributes }) => resolveEntry(attributes['full-path'] ?? '', '')?.path ?? '')
  const existing = named.find((path) => path && files.resolve(path))
  return existing ?? files.names.find((name) => name.toLowerCase().endsWith('.opf'))
}

function uniqueIdentifier(document: MarkupElement, metadata: MarkupElement): string {
  const id = findFirst(document, 'package')?.attributes['unique-identifier']
  const identifiers = findAll(metadata, 'identifier')
  return (identifiers.find(({ attributes }) => attributes.id === id) ?? identifiers[0])?.text ?? ''
}

function readManifest(document: MarkupElement, packagePath: string, files: BookFiles): BookItem[] {
  const element = findFirst(document, 'manifest')
  return (element ? findAll(element, 'item') : []).flatMap(({ attributes }) => {
    const { id = '', href = '', 'media-type': mediaType = '', properties, fallback } = attributes
    const path = resolveEntry(href, packagePath)?.path
    if (!id || !path) return []
    const item = { id, href: files.resolve(path) ?? path, mediaType: mediaType.toLowerCase() }
    return [{ ...item, properties: words(properties), ...(fallback && { fallback }) }]
  })
}

const isPage = ({ mediaType }: BookItem) => !mediaType || /html|xml|oeb1/.test(mediaType)

/** Pictures and other files in the reading order may come with a page for readers that show only such. */
function pageFor(item: BookItem | undefined, items: ReadonlyMap<string, BookItem>): BookItem | undefined {
  const seen = new Set<BookItem>()
  for (let next = item; next && !seen.has(next); next = items.get(next.fallback ?? '')) {
    if (isPage(next)) return next
    seen.add(next)
  }
  return item
}

function readSpine(element: MarkupElement | undefined, manifest: readonly BookItem[], files: BookFiles): SpineItem[] {
  const items = new Map(manifest.map((item) => [item.id, item]))
  const found = (element ? findAll(element, 'itemref') : []).flatMap(({ attributes }) => {
    const { idref = '', linear, properties } = attributes
    const item = pageFor(items.get(idref), items)
    const name = item && files.resolve(item.href)
    if (!item || !name) return []
    const { href, mediaType } = item
    const size = Math.max(1, files.size(name))
    return [{ href, mediaType, linear: linear !== 'no', size, idref, properties: words(properties) }]
  })
  return found.map((item, index) => ({ index, ...item }))
}

/** By its property, by the older mark, by the guide, at last by its name. */
function findCover(
  document: MarkupElement,
  metadata: MarkupElement,
  manifest: readonly BookItem[],
  packagePath: string,
  files: BookFiles,
): string | undefined {
  const pictures = manifest.filter(({ mediaType }) => mediaType.startsWith('image/'))
  const marked = pictures.find(({ properties }) => properties.includes('cover-image'))
  if (marked) return marked.href
  const meta = findAll(metadata, 'meta').find(({ attributes }) => attributes.name === 'cover')
  const named =
    meta &&
    pictures.find(({ id, href }) => id === meta.attributes.content || href.endsWith(`/${meta.attributes.content}`))
  if (named) return named.href
  const guide = findAll(document, 'reference').find(({ attributes }) => attributes.type === 'cover')
  const target = guide && resolveEntry(guide.attributes.href ?? '', packagePath)?.path
  if (target) {
    const picture = pictures.find(({ href }) => href === target) ?? firstPicture(target, pictures, files)
    if (picture) return picture.href
  }
  return pictures.find(({ id, href }) => /cover/i.test(id) || /cover/i.test(href.split('/').pop()!))?.href
}

function firstPicture(page: string, pictures: readonly BookItem[], files: BookFiles): BookItem | undefined {
  const source = files.text(page)
  if (!source) return undefined
  const root = readMarkup(source)
  for (const { attributes } of [...findAll(root, 'img'), ...findAll(root, 'image')]) {
    const reference = attributes.src ?? attributes['xlink:href'] ?? attributes.href ?? ''
    const path = resolveEntry(reference, page)?.path
    const picture = pictures.find(({ href }) => href === path)
    if (picture) return picture
  }
  return undefined
}

function isFixedLayout(metadata: MarkupElement, files: BookFiles): boolean {
  const metas = findAll(metadata, 'meta')
  const layout = metas.find(({ attributes }) => attributes.property === 'rendition:layout')
  if (layout) return layout.text === 'pre-paginated'
  if (metas.some(({ attributes }) => attributes.name === 'fixed-layout' && attributes.content === 'true')) return true
  const older = files.text('META-INF/com.apple.ibooks.display-options.xml')
  const options = older ? findAll(readMarkup(older), 'option') : []
  return options.some(({ attributes, text }) => attributes.name === 'fixed-layout' && text === 'true')
}
