import type { FontResolver } from '../resolution'
import { splitFamilyList } from '../stacks'
import { faceWeightOf } from './font-slices'
import { createOpenFontResolver } from './open-fonts'

interface FontKey {
  /** In the order in which the browser asks them for a character. */
  readonly families: readonly string[]
  readonly weight: number
  readonly style: 'normal' | 'italic'
  readonly characters: Set<string>
}

/** Which fonts the text of a node uses, with the characters that it sets in each. */
export function fontKeys(root: HTMLElement): readonly FontKey[] {
  const keys = new Map<string, FontKey>()
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  for (let text = texts.nextNode(); text; text = texts.nextNode()) {
    const { parentElement: parent, data } = text as Text
    if (!parent || data === '') continue
    const { fontFamily, fontWeight, fontStyle } = getComputedStyle(parent)
    const weight = faceWeightOf(Number(fontWeight))
    const style = fontStyle === 'italic' ? 'italic' : 'normal'
    const name = `${fontFamily}\0${weight}\0${style}`
    let key = keys.get(name)
    if (!key) keys.set(name, (key = { families: splitFamilyList(fontFamily), weight, style, characters: new Set() }))
    for (const character of data) key.characters.add(character)
  }
  return [...keys.values()]
}

let openFonts: FontResolver | undefined
const faces = new Map<string, Promise<string>>()

/**
 * `@font-face` rules with the fonts that come with the application; others must be on the device. Pictures of a part of
 * the page need them, since they see no fonts but their own.
 */
export async function openFontFaces(keys: readonly FontKey[], format: 'pptx' | 'docx'): Promise<string> {
  const wanted = new Map<
    string,
    { family: string; weight: number; style: 'normal' | 'italic'; characters: Set<string> }
  >()
  for (const { families, weight, style, characters } of keys) {
    for (const family of families) {
      const name = `${family}\0${weight}\0${style}`
      const face = wanted.get(name) ?? { family, weight, style, characters: new Set<string>() }
      wanted.set(name, face)
      for (const character of characters) face.characters.add(character)
    }
  }
  const rules = [...wanted.values()].map(({ family, weight, style, characters }) => {
    const text = [...characters].toSorted().join('')
    const name = `${family}\0${weight}\0${style}\0${text}`
    let rule = faces.get(name)
    if (!rule) {
      openFonts ??= createOpenFontResolver()
      rule = openFonts
        .resolve({ format, family, weight, style, characters: text, purpose: 'export' })
        .then(({ missing, source }) =>
          missing || !(source instanceof Uint8Array) ? '' : faceRule(family, weight, style, source),
        )
      faces.set(name, rule)
      rule.catch(() => faces.delete(name))
    }
    return rule
  })
  return (await Promise.all(rules)).join('\n')
}

function faceRule(family: string, weight: number, style: string, source: Uint8Array): string {
  let binary = ''
  for (let at = 0; at < source.length; at += 0x8000) binary += String.fromCharCode(...source.subarray(at, at + 0x8000))
  const url = `data:font/ttf;base64,${btoa(binary)}`
  return `@font-face { font-family: ${JSON.stringify(family)}; font-weight: ${weight}; font-style: ${style}; src: url(${url}) }`
}
