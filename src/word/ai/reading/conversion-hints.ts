/*
 * Reads the notes that a PDF converter left inside a Word package and turns their locators into
 * ids of the loaded document. `readConversionHints` unpacks the file and hands the part to
 * `readPart`, which checks XML, namespace, version and shape in that order and returns an error
 * code when one of them fails. `resolveHintLocators` is a separate, later step, since it needs the
 * parsed document as well. It returns a new result and leaves its input as it was.
 */
import { OpenXmlPackage, parseXmlString } from '@/ooxml'
import { paragraphsOf, type WordBlock, type WordDocument, walkBlocks, walkInlineNodes } from '@/word/model'

const PART = 'customXml/pdf-conversion-hints.xml'
/**
 * Scheme and host are free, but the path must match to its end, so a namespace that ends in 2 or
 * in a slash is refused.
 */
const NAMESPACE = /^[a-z]+:\/\/[^/]+\/schema\/pdf-conversion\/1$/

type Fields = Readonly<Record<string, unknown>>
const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

interface HintReview {
  readonly kind: string
  readonly where: Fields
}

/** What a converter notes about the document that it made from a PDF. */
interface ConversionHints extends Fields {
  readonly version: 1
  readonly purpose: string
  readonly review?: readonly HintReview[]
}

export interface ConversionHintsResult {
  readonly present: boolean
  readonly data?: ConversionHints
  readonly error?: 'invalidXml' | 'invalidPayload' | 'unsupportedVersion'
}

const isText = (value: unknown) => typeof value === 'string'

/**
 * Checks just the fields that are named here; additional ones pass and stay in the data. `purpose`
 * and `source` are required, the others may be absent but not malformed: one bad review entry
 * refuses the whole payload.
 */
function isHints(value: Fields): value is ConversionHints {
  const { purpose, source, trusted, limitations, kinds, review } = value
  const isKind = (kind: unknown) => isRecord(kind) && isText(kind['note']) && isText(kind['check'])
  const isReview = (entry: unknown) => isRecord(entry) && isText(entry['kind']) && isRecord(entry['where'])
  return (
    isText(purpose) &&
    isRecord(source) &&
    (trusted === undefined || isRecord(trusted)) &&
    (limitations === undefined || (Array.isArray(limitations) && limitations.every(isText))) &&
    (kinds === undefined || (isRecord(kinds) && Object.values(kinds).every(isKind))) &&
    (review === undefined || (Array.isArray(review) && review.every(isReview)))
  )
}

function readPart(text: string): ConversionHintsResult {
  let root: Element | null
  try {
    root = parseXmlString(text, true).documentElement
  } catch {
    return { present: true, error: 'invalidXml' }
  }
  // Well-formed XML with another root or namespace gets the same code as broken XML.
  if (root?.localName !== 'conversion-hints' || !NAMESPACE.test(root.namespaceURI ?? '')) {
    return { present: true, error: 'invalidXml' }
  }
  let value: unknown
  try {
    // An empty root gives an empty string, which `JSON.parse` rejects, so it ends as
    // `invalidPayload`.
    value = JSON.parse(root.textContent ?? '')
  } catch {
    return { present: true, error: 'invalidPayload' }
  }
  // The version is tested before the shape, so that notes of another version are reported as such
  // even if their fields differ. A record without a version lands here too.
  if (isRecord(value) && value['version'] !== 1) return { present: true, error: 'unsupportedVersion' }
  return isRecord(value) && isHints(value) ? { present: true, data: value } : { present: true, error: 'invalidPayload' }
}

export async function readConversionHints(file: Blob): Promise<ConversionHintsResult> {
  const part = new OpenXmlPackage(new Uint8Array(await file.arrayBuffer())).load(PART)
  return part === undefined ? { present: false } : readPart(part)
}

/**
 * Takes the first paragraph that has an id, which need not be the first paragraph of the cell. Ids
 * are put in upper case here and at each lookup, so that case can't keep them apart.
 */
const firstParaId = (blocks: readonly WordBlock[]): string | undefined =>
  paragraphsOf({ blocks })
    .find(({ sourceParaId }) => sourceParaId)
    ?.sourceParaId?.toUpperCase()

/** The same notes, with the document's own ids in place of the converter's. */
export function resolveHintLocators(result: ConversionHintsResult, document: WordDocument): ConversionHintsResult {
  const { data } = result
  if (!data?.review?.length) return result
  const paragraphs = new Map<string, string>()
  const tables = new Map<string, string>()
  const pictures = new Map<string, string>()
  walkBlocks(document.blocks, (block) => {
    if (block.type === 'paragraph' && block.sourceParaId) paragraphs.set(block.sourceParaId.toUpperCase(), block.id)
    const first = block.type === 'table' ? firstParaId(block.rows[0]?.cells[0]?.blocks ?? []) : undefined
    if (first) tables.set(first, block.id)
  })
  // Relationship ids are compared as they are, case included. If two pictures share one, the
  // picture walked last wins.
  walkInlineNodes(document.blocks, (node) => {
    if (node.type === 'inlinePicture' && node.relationshipId) pictures.set(node.relationshipId, node.id)
  })
  const review = data.review.map((entry) => {
    // The three converter locators are taken out of `where`, so that the spread below can't bring
    // back one that was resolved.
    const { firstCellParaId, paraIds, image, ...where } = entry.where
    const tableId = isText(firstCellParaId) ? tables.get((firstCellParaId as string).toUpperCase()) : undefined
    // Paragraph ids are resolved all or none: if one of two is unknown, the original `paraIds`
    // stay. The `[undefined]` for a value that is no array makes the `every` test below fail,
    // while an empty array passes it and gives empty `blockIds`.
    const blockIds = Array.isArray(paraIds)
      ? paraIds.map((id: unknown) => (typeof id === 'string' ? paragraphs.get(id.toUpperCase()) : undefined))
      : [undefined]
    const pictureId = isText(image) ? pictures.get(image as string) : undefined
    return {
      ...entry,
      where: {
        ...where,
        ...(tableId ? { tableId } : firstCellParaId !== undefined && { firstCellParaId }),
        ...(blockIds.every((id) => id !== undefined) ? { blockIds } : paraIds !== undefined && { paraIds }),
        ...(pictureId ? { pictureId } : image !== undefined && { image }),
      },
    }
  })
  return { ...result, data: { ...data, review } }
}
