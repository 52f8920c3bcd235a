import { wordAttributes as marks, wordClasses as classes } from '@/word/render'

/** So much of the page's width and height belongs to its ground, not to an object on it. */
const GROUND = 0.85

/** Who writes on at the end of a line presses about so far beside its last letter. */
const BESIDE = 16

/** They are seen through the letters of a line, so they are grabbed through them. */
export const HANDLES = '.qrn-kit-docx-word-picture-handle, .qrn-kit-docx-word-picture-crop-handle'

/**
 * What lies behind the text at a point that no letter covers: paragraphs take clicks for their whole width. An object that
 * fills the page is its ground, and leaves them to the text. Letters, with some room beside them, and cells cover all but
 * the handles. Headers and footers lie over what reaches into the margins, too.
 */
export function elementBehindText({ target, clientX, clientY }: MouseEvent, objects: string): Element | undefined {
  if (!(target instanceof Element)) return undefined
  const isCovered = target.closest(`[${marks.inlineOffsetStart}], td`) !== null
  if (isCovered && target.closest(objects)) return undefined
  const page = target.closest(`.${classes.page}`)
  const content = page?.querySelector(`.${classes.pageContent}`)
  const isInText = content?.contains(target) || target.closest('[data-word-header-footer]') !== null
  if (!page || !content || !isInText) return undefined
  const found = document
    .elementsFromPoint(clientX, clientY)
    .find((element) => content.contains(element) && element.closest(objects) !== null)
  if (found?.matches(HANDLES)) return found
  const isText = (x: number) => {
    const element = document.elementFromPoint(x, clientY)
    return content.contains(element) && !element!.closest(objects) && !!element!.closest(`[${marks.inlineOffsetStart}]`)
  }
  if (isCovered || isText(clientX - BESIDE) || isText(clientX + BESIDE)) return undefined
  const [object, paper] = [found?.closest(objects)?.getBoundingClientRect(), page.getBoundingClientRect()]
  const isGround = object && object.width > paper.width * GROUND && object.height > paper.height * GROUND
  return isGround ? undefined : found
}
