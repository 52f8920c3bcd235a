import { createPackage, type NewPackagePart, officeNamespace } from '@/ooxml'

const VISIO = 'http://schemas.microsoft.com/visio/2010/relationships'
export const PICTURE = `${officeNamespace('r')}/image`

/** The first moment that archives can name. */
const FIRST_DAY = new Date(1980, 0, 1)

const whole = (kind: string) => (kind.includes(':') ? kind : `${VISIO}/${kind}`)

/** A drawing's or stencil's package; the first part is the main one, and relationships are named by their last word. */
export const createDrawingPackage = (parts: readonly NewPackagePart[], title?: string): Uint8Array<ArrayBuffer> =>
  createPackage(
    parts.map(({ relations = [], ...part }) => ({
      ...part,
      relations: relations.map(([kind, path]) => [whole(kind), path]),
    })),
    {
      mainKind: whole('document'),
      properties: { 'dc:title': title },
      extended: '<Application>Microsoft Visio</Application>',
      modified: FIRST_DAY,
    },
  )
