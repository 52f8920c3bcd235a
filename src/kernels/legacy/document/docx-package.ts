import {
  createOfficePackage,
  attributeText,
  declaredPrefixes,
  escapeXml10Text,
  OpenXmlPackage,
  PackageEditor,
} from '@/ooxml'
import { cleaned } from '../cleaned'
import { writeSummary } from '../summary'

const TYPES = 'application/vnd.openxmlformats-officedocument.wordprocessingml'
const NAMESPACES = declaredPrefixes('w r wp a pic wps')

const MEDIA_TYPES = {
  png: 'image/png',
  jpeg: 'image/jpeg',
  tiff: 'image/tiff',
  emf: 'image/x-emf',
  wmf: 'image/x-wmf',
} as const

export interface Picture {
  readonly bytes: Uint8Array
  readonly extension: 'png' | 'jpeg' | 'tiff' | 'emf' | 'wmf'
  /** In twentieths of a point, cropped and scaled. */
  readonly width: number
  readonly height: number
  /** Parts of the picture's own size that are cut away. */
  readonly crop: { readonly left: number; readonly top: number; readonly right: number; readonly bottom: number }
}

export type StoryPart = 'header' | 'footer' | 'footnotes' | 'endnotes' | 'comments'
const ROOTS: Readonly<Record<StoryPart, string>> = {
  header: 'w:hdr',
  footer: 'w:ftr',
  footnotes: 'w:footnotes',
  endnotes: 'w:endnotes',
  comments: 'w:comments',
}

/** The package of a Word document that is written piece by piece: pictures first, texts when they are complete. */
export class DocxPackage {
  private readonly editor: PackageEditor
  private readonly media = new Map<Uint8Array, string>()

  constructor() {
    const part = (name: string, kind: string) => ({
      path: `word/${name}.xml`,
      kind,
      type: `${TYPES}.${name}+xml`,
      text: `<w:${name}${NAMESPACES}/>`,
    })
    const document = { path: MAIN, type: `${TYPES}.document.main+xml`, text: '' }
    const parts = [part('styles', 'styles'), part('numbering', 'numbering'), part('settings', 'settings')]
    this.editor = new PackageEditor(new OpenXmlPackage(createOfficePackage(document, parts)), undefined)
  }

  /** Adds a picture for a part and gives the name by which that part knows it. */
  picture({ bytes, extension }: Picture, part = MAIN): string {
    let path = this.media.get(bytes)
    if (!path) {
      path = `word/media/image${this.media.size + 1}.${extension}`
      this.media.set(bytes, path)
      this.editor.ensureDefaultType(extension, MEDIA_TYPES[extension])
      this.editor.write(path, bytes)
    }
    return this.editor.relate(part, 'image', path)
  }

  /** The path of a part that will be written later. */
  pathFor(kind: StoryPart, number?: number): string {
    return `word/${kind}${number ?? ''}.xml`
  }

  /** Writes a part of texts and gives the name by which the document knows it. */
  story(kind: StoryPart, path: string, content: string): string {
    const root = ROOTS[kind]
    this.editor.add({
      path,
      contentType: `${TYPES}.${kind}+xml`,
      content: `${HEAD}<${root}${NAMESPACES}>${content}</${root}>`,
    })
    return this.editor.relate(MAIN, kind, path)
  }

  finish(texts: {
    readonly body: string
    readonly styles: string
    readonly numbering: string
    readonly settings: string
    readonly properties: ReadonlyMap<string, string>
  }): Uint8Array {
    const write = (name: string, content: string) =>
      this.editor.write(`word/${name}.xml`, `${HEAD}<w:${name}${NAMESPACES}>${content}</w:${name}>`)
    write('document', `<w:body>${texts.body}</w:body>`)
    write('styles', texts.styles)
    write('numbering', texts.numbering)
    write('settings', texts.settings)
    writeSummary(this.editor, texts.properties)
    return this.editor.finish()
  }
}

export const MAIN = 'word/document.xml'
const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'

export const attribute = (text: string): string => attributeText(cleaned(text))
export const content = (text: string): string => escapeXml10Text(cleaned(text))
