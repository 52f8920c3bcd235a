import type { EditorState } from '@codemirror/state'
import { Decoration, EditorView } from '@codemirror/view'
import { splitFrontMatter } from '../model'

/** As many letters are looked through with each change. */
const LONGEST = 20_000

const line = Decoration.line({ class: 'qrn-kit-ui-markdown-source--settings' })

function settingLines({ doc }: EditorState) {
  const settings = splitFrontMatter(doc.sliceString(0, LONGEST))
  if (!settings) return Decoration.none
  const { number } = doc.lineAt(settings.range.end - 1)
  return Decoration.set(Array.from({ length: number }, (_, index) => line.range(doc.line(index + 1).from)))
}

/** Marks the settings at the top of a document: by its grammar they would be a heading, since a line of dashes follows. */
export const frontMatterLines = EditorView.decorations.compute(['doc'], settingLines)
