import {
  type Application,
  everyWrite,
  OTHER_DOT,
  picture,
  picturePath,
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

async function describe({ read }: Application): Promise<unknown> {
  const texts: string[] = []
  let cursor: string | undefined
  do {
    const answer = await read({ type: 'document.text.get', maxChars: 200_000, ...(cursor && { cursor }) })
    for (const { text } of answer.blocks) texts.push(text)
    cursor = answer.nextCursor
  } while (cursor)
  return texts
}

export const documents = everyWrite({
  extensions: ['docx'],
  kernels: ['compact-kernel'],
  plugin: () => createDocxFormatPlugin({}, createWordAi),
  examples,
  describe,
  except: [...OTHERS.split(' '), 'drawing.smartArt.node.pictureFromPath'],
})
