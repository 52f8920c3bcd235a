import {
  type Application,
  everyWrite,
  OTHER_DOT,
  picture,
  picturePath,
  withoutFields,
} from '../../../tools/documents/connected-application'
import { createDocxFormatPlugin } from '../session'
import type { DocxArtifact } from '../session/format'
import { examplesOf, OTHERS, TEXTS } from './examples.fixture'
import { createWordAi } from './index'

/** The examples speak of paragraphs of their own, at the end. */
async function examples(application: Application) {
  const { read, write, artifact } = application
  const { assetId } = await (artifact as DocxArtifact).registerMedia(picture())
  const { styles } = await read({ type: 'context.get', include: ['styles'] })
  if (!styles.items.some(({ id }: { readonly id: string }) => id === 'Heading1')) {
    const paragraphFormat = { outlineLevel: 0 }
    await write({ type: 'style.set', style: { id: 'Heading1', name: 'heading 1', basedOn: 'Normal', paragraphFormat } })
  }
  await write({ type: 'tracking.set', enabled: false })
  const nameOf = (number: number) => `own${number}`
  await write(
    ...TEXTS.map((text, index) => ({
      type: 'paragraph.insert',
      id: nameOf(index + 1),
      text,
      ...(index > 0 && { after: nameOf(index) }),
    })),
  )
  const own = await examplesOf({ read, write }, nameOf, assetId)
  const at = { blockId: nameOf(2), offset: 0 }
  return [
    ...own.examples,
    { type: 'picture.insertFromPath', at, path: picturePath() },
    { type: 'picture.replaceFromPath', pictureId: 'picture', path: picturePath(OTHER_DOT) },
    { type: 'document.insertFromPath', at, path: URL.createObjectURL(await artifact.export()) },
  ]
}

/** What isn't in the file: an application's own names, the order in which things are painted, the last hand on a comment. */
const UNSAVED = /[iI]ds?$|^(?:clientKey|zIndex|startDirection|modifiedBy|modifiedAt|nextCursor)$/

/** The text of a shape read from a file has its formats in its own paragraphs. */
const SHAPE_TEXT = /^text(?:Format|Alignment)$/

const FIELDS = 'footnotes endnotes tables pictures equations styles references citations notes layout outline comments'

async function describe({ read }: Application): Promise<unknown> {
  const fields = FIELDS.split(' ')
  const texts: string[] = []
  let cursor: string | undefined
  do {
    const answer = await read({ type: 'document.text.get', maxChars: 200_000, ...(cursor && { cursor }) })
    texts.push(...answer.blocks.map(({ text }: { readonly text: string }) => text).filter(Boolean))
    cursor = answer.nextCursor
  } while (cursor)
  const context = await read({
    type: 'context.get',
    include: [...fields, 'paragraphs', 'contentControls', 'drawings', 'revisions'],
    limit: 500,
  })
  // In the file, a section's break has a paragraph of its own behind an empty line.
  const paragraphs = context.paragraphs.items.filter(({ text }: { readonly text?: string }) => text)
  // The file has these in the order of the text, and tracked changes in pieces.
  const controls = context.contentControls.items.map((one: unknown) => JSON.stringify(withoutFields(one, UNSAVED)))
  const revised = context.revisions.items.map(({ text }: { readonly text?: string }) => text).join('').length
  const drawings = withoutFields(context.drawings, SHAPE_TEXT)
  const others = fields.map((field) => context[field])
  return withoutFields([texts, paragraphs, revised, controls.sort(), drawings, ...others], UNSAVED)
}

export const documents = everyWrite({
  extensions: ['docx'],
  kernels: ['compact-kernel'],
  plugin: () => createDocxFormatPlugin({}, createWordAi),
  examples,
  describe,
  except: [...OTHERS.split(' '), 'drawing.smartArt.node.pictureFromPath'],
})
