/*
 * Walks the commands of a parsed file before it's drawn and gathers which characters each font has
 * to show. Selections are followed in record order, so a text is counted for the font selected at
 * that point. The loads ask for just these characters and are awaited together.
 */
import { installOpenFonts } from '@/text/fonts/view'
import type { MetafileCommand } from '../command'
import type { MetafileDocument } from '../document'
import { metafileFontSpec } from './text'

/** Fonts of the page load when a text needs them, which a canvas doesn't wait for. */
export async function loadMetafileFonts(document: MetafileDocument): Promise<void> {
  // The parameter hides the global `document`, hence `globalThis.document`. A worker has its fonts
  // on the global object itself.
  const fonts = (globalThis as { readonly fonts?: FontFaceSet }).fonts ?? globalThis.document?.fonts
  if (!fonts) return
  const texts = new Map<string, Set<string>>()
  let selected = metafileFontSpec({ family: 'sans-serif' }, 12)
  const handles = new Map<number, string>()
  const add = (spec: string, text: string): void => {
    const characters = texts.get(spec) ?? new Set()
    for (const character of text) characters.add(character)
    texts.set(spec, characters)
  }
  const visit = (command: MetafileCommand): void => {
    if (command.kind === 'group') command.commands.forEach(visit)
    else if (command.kind === 'create-object' && command.object.kind === 'font') {
      const { faceName, weight, italic } = command.object
      // The size of 12 is arbitrary: it completes the spec, while family and style choose the
      // face.
      handles.set(command.handle, metafileFontSpec({ family: faceName, bold: weight >= 600, italic }, 12))
    } else if (command.kind === 'select-object') selected = handles.get(command.handle) ?? selected
    else if (command.kind === 'text') add(selected, command.text)
    else if (command.kind === 'draw-string' || command.kind === 'draw-driver-string') {
      add(metafileFontSpec(command.font, 12), command.text)
    }
  }
  for (const { command } of document.records) if (command) visit(command)
  // A font that can't be loaded is replaced by the next one of its stack.
  if (texts.size > 0) await Promise.allSettled([installOpenFonts(fonts)])
  await Promise.allSettled(Array.from(texts, ([spec, characters]) => fonts.load(spec, [...characters].join(''))))
}
