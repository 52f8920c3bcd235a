import { type EditableElement, newEditableElement, type XmlElement } from '@/ooxml'

const EXTENSION = '{6C1B6E0A-3F5D-4E57-9A0B-52E9D2C7A841}'
const NAME = 'quarnel:wantedFill'

type Properties = Pick<XmlElement, 'name' | 'attributes'> & { readonly children: readonly Properties[] }

/**
 * The fill that somebody wants for letters or lines which have another one, in which they can be seen on their ground. It
 * stands in their properties as text, because some programs take every fill there for the one to paint with. Empty for
 * what is inherited.
 */
export const wantedFillOf = (properties: Properties): string | undefined =>
  properties.children
    .find(({ name }) => name === 'a:extLst')
    ?.children.find(({ attributes }) => attributes.uri === EXTENSION)
    ?.children.find(({ name }) => name === NAME)?.attributes.markup

/** Keeps the markup of that fill, or forgets it. */
export function keepWantedFill(properties: EditableElement, markup: string | undefined): void {
  const list = properties.child('a:extLst')
  const others = list?.children.filter(({ attributes }) => attributes.uri !== EXTENSION) ?? []
  const kept = markup === undefined ? [] : [newEditableElement(NAME, { markup })]
  const all = [...others, ...kept.map((one) => newEditableElement('a:ext', { uri: EXTENSION }, [one]))]
  if (all.length > 0) properties.ensure('a:extLst').setChildren(all)
  else properties.remove('a:extLst')
}
