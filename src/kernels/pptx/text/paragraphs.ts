/*
 * Turns the a:p elements of a text body into paragraphs with runs. The level of a paragraph picks
 * its base from the cascade, its own properties go over that, and readContent appends the runs in
 * document order to one array. Styles are stripped of what is usual only after inheritance has
 * been worked out. Equations become runs too, with their letters as text and their markup beside
 * it.
 */
import { importOmmlMathAst, mathAstTextFallback, renderMathAstMathMl } from '@/text/equations'
import type { PptxParagraph, PptxRun, PptxRunStyle } from '@/presentation/model'
import type { Scope } from '../read/scope'
import { childOf, chosenBranch, descendant, type XmlElement } from '../xml/element'
import type { TextCascade } from './cascade'
import { readParagraphStyle, shownParagraphStyle } from './paragraph-style'
import { readOwnRunStyle, shownStyle } from './run-style'

/** The paragraphs of a text body. */
export function readParagraphs(body: XmlElement | undefined, cascade: TextCascade, scope: Scope): PptxParagraph[] {
  const paragraphs: PptxParagraph[] = []
  for (const child of body?.children ?? []) {
    // Other children, such as the body properties and the list style, are passed over.
    if (child.name === 'a:p') paragraphs.push(readParagraph(child, cascade, scope))
  }
  return paragraphs
}

export function readParagraph(element: XmlElement, cascade: TextCascade, scope: Scope): PptxParagraph {
  const properties = childOf(element, 'a:pPr')
  const base = cascade.level(levelOf(properties))
  // Without own properties the object of the cascade is used as it is, so its shown form is worked
  // out just once.
  const style = properties ? readParagraphStyle(properties, base.paragraph, scope) : base.paragraph
  const runs: PptxRun[] = []
  for (const child of element.children) readContent(child, base.run, scope, runs)
  const end = childOf(element, 'a:endParaRPr')
  // A paragraph without runs has no other place for the style of its letters, so it gets an end
  // style even where the file has no a:endParaRPr.
  const endStyle = end || runs.length === 0 ? shownStyle(readOwnRunStyle(end, base.run, scope)) : undefined
  const anchors = readAnchors(element, properties, scope)
  return {
    ...shownParagraphStyle(style),
    runs,
    ...(endStyle && { endRunStyle: endStyle }),
    ...(anchors && { anchors }),
  }
}

/**
 * Counts from 0, so "0" belongs to a:lvl1pPr. Text that is no number, and numbers outside 0 to 8,
 * give 0.
 */
export function levelOf(properties: XmlElement | undefined): number {
  const level = Number(properties?.attributes.lvl ?? 0)
  return level >= 0 && level <= 8 ? Math.floor(level) : 0
}

/** The runs of one element inside a paragraph: several when it holds tabs. */
export function readRuns(element: XmlElement, base: PptxRunStyle, scope: Scope): PptxRun[] {
  const runs: PptxRun[] = []
  readContent(element, base, scope, runs)
  return runs
}

/**
 * Elements it doesn't know add nothing, which is why readParagraph can pass every child,
 * properties included.
 */
function readContent(element: XmlElement, base: PptxRunStyle, scope: Scope, runs: PptxRun[]): void {
  switch (element.name) {
    case 'a:r':
      return addText(
        childOf(element, 'a:t')?.text ?? '',
        shownStyle(readOwnRunStyle(childOf(element, 'a:rPr'), base, scope)),
        runs,
      )
    case 'a:br':
      runs.push({ text: '\n', ...shownStyle(readOwnRunStyle(childOf(element, 'a:rPr'), base, scope)) })
      return
    case 'a:fld': {
      const { type, id } = element.attributes
      // A field stays one run whatever its text holds, so that its type and id aren't spread over
      // several.
      runs.push({
        text: childOf(element, 'a:t')?.text ?? '',
        ...shownStyle(readOwnRunStyle(childOf(element, 'a:rPr'), base, scope)),
        ...(type && { fieldType: type }),
        ...(id && { fieldId: id }),
      })
      return
    }
    case 'a14:m':
      runs.push(readEquation(element, base, scope))
      return
    case 'mc:AlternateContent': {
      // The children of the chosen branch are read as if they stood here themselves, nested
      // choices included.
      for (const child of chosenBranch(element)?.children ?? []) readContent(child, base, scope, runs)
    }
  }
}

/** Tabs are runs of their own. */
function addText(text: string, style: PptxRunStyle, runs: PptxRun[]): void {
  // Empty text still makes a run, which keeps the style of an empty a:r.
  if (!text.includes('\t')) {
    runs.push({ text, ...style })
    return
  }
  // The group in the pattern makes split return the tabs as well: "a\tb" gives "a", the tab and
  // "b". A tab at the start or end also yields an empty piece, which is skipped.
  for (const piece of text.split(/(\t)/)) if (piece) runs.push({ text: piece, ...style })
}

function readEquation(element: XmlElement, base: PptxRunStyle, scope: Scope): PptxRun {
  const [equation] = element.children
  const omml = equation ? scope.markup(equation) : ''
  // The first run properties found inside set the style of the whole equation.
  const properties = descendant(equation, 'a:rPr')
  const style = shownStyle(readOwnRunStyle(properties, base, scope))
  try {
    const { root } = importOmmlMathAst(omml, 'math')
    const plainText = mathAstTextFallback(root)
    const justification = descendant(equation, 'm:jc')?.attributes['m:val']
    return {
      text: plainText,
      ...style,
      math: {
        plainText,
        mathMl: renderMathAstMathMl(root),
        ...(root.display && { display: true }),
        ...(justification && { justification }),
        tree: root,
        omml,
      },
    }
  } catch {
    // Markup that isn't an equation keeps its letters.
    const plainText = omml.replaceAll(/<[^>]*>/g, '')
    // Without tree and mathMl, but with the markup, so the source isn't lost. Only the tags are
    // cut: "<m:t>x</m:t>" leaves "x".
    return { text: plainText, ...style, math: { plainText, omml } }
  }
}

/**
 * Names are compared without their prefix. Where the paragraph and its properties both have one,
 * that of the properties wins because it comes later.
 */
function readAnchors(
  element: XmlElement,
  properties: XmlElement | undefined,
  { deck: { anchorAttributes } }: Scope,
): Record<string, string> | undefined {
  if (anchorAttributes.size === 0) return undefined
  const found = [...Object.entries(element.attributes), ...Object.entries(properties?.attributes ?? {})]
    .map(([name, value]) => [name.slice(name.indexOf(':') + 1), value] as const)
    .filter(([name]) => anchorAttributes.has(name))
  return found.length > 0 ? Object.fromEntries(found) : undefined
}
