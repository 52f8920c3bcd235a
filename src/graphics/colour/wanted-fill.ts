import { type EditableElement, newEditableElement, type XmlElement } from '@/ooxml'

const WANTED_FILL = '{6C1B6E0A-3F5D-4E57-9A0B-52E9D2C7A841}'
const isWanted = ({ attributes }: Pick<XmlElement, 'attributes'>) => attributes.uri === WANTED_FILL

/**
 * Where the properties of letters or lines keep the fill that somebody wants, while they have another one in which they can
 * be seen on their ground. It is empty for what is inherited.
 */
export const wantedFillOf = <
  Element extends { readonly name: string; readonly children: readonly Element[] } & Pick<XmlElement, 'attributes'>,
>(
  properties: Element,
): Element | undefined => properties.children.find(({ name }) => name === 'a:extLst')?.children.find(isWanted)

/** Keeps that fill, or forgets it. */
export function keepWantedFill(properties: EditableElement, fill: EditableElement | 'inherited' | undefined): void {
  const others = properties.child('a:extLst')?.children.filter((one) => !isWanted(one)) ?? []
  const content = fill === undefined || fill === 'inherited' ? [] : [fill]
  const kept = fill === undefined ? [] : [newEditableElement('a:ext', { uri: WANTED_FILL }, content)]
  if (others.length + kept.length > 0) properties.ensure('a:extLst').setChildren([...others, ...kept])
  else properties.remove('a:extLst')
}
