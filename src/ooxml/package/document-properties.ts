import { XmlScanner } from '../xml/scanner'

/** What the core properties part of a package tells. */
export interface CoreProperties {
  readonly title?: string
  readonly description?: string
  readonly subject?: string
  readonly creator?: string
  readonly keywords?: string
  readonly language?: string
  readonly lastModifiedBy?: string
  readonly revision?: number
}

/** What the extended properties part tells of the program and the size of the document. */
export interface ExtendedProperties {
  readonly template?: string
  readonly application?: string
  readonly company?: string
  readonly appVersion?: string
  /** Minutes of editing. */
  readonly totalTime?: number
  readonly pages?: number
  readonly words?: number
  readonly characters?: number
  readonly lines?: number
  readonly paragraphs?: number
}

const CORE_TEXTS = ['title', 'description', 'subject', 'creator', 'keywords', 'language', 'lastModifiedBy']
const EXTENDED_TEXTS = ['Template', 'Application', 'Company', 'AppVersion']
const EXTENDED_NUMBERS = ['TotalTime', 'Pages', 'Words', 'Characters', 'Lines', 'Paragraphs']

/** Reads a core properties part. Of two equal elements the later one counts. */
export function parseCoreProps(part: string | Uint8Array): CoreProperties {
  return readProperties(part, CORE_TEXTS, ['revision'])
}

export function parseExtendedProps(part: string | Uint8Array): ExtendedProperties {
  return readProperties(part, EXTENDED_TEXTS, EXTENDED_NUMBERS)
}

function readProperties(
  part: string | Uint8Array,
  texts: readonly string[],
  numbers: readonly string[],
): Record<string, string | number> {
  const properties: Record<string, string | number> = {}
  const xml = new XmlScanner(part)
  while (xml.next()) {
    if (xml.kind !== 'start' || xml.depth !== 2) continue
    const name = xml.localName
    const key = name[0]!.toLowerCase() + name.slice(1)
    if (texts.includes(name)) properties[key] = xml.readText()
    else if (numbers.includes(name)) {
      const number = Number.parseInt(xml.readText(), 10)
      if (!Number.isNaN(number)) properties[key] = number
    }
  }
  return properties
}
