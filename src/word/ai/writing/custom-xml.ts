/*
 * Reads the XML once to prove that it parses and that its root bears the given name and namespace,
 * then builds the command from these two and the text.
 */
import type { AiCommandInput } from '@/core/ai'
import { scanOfficePartXml } from '@/ooxml'
import { type CustomXmlSelector, customXmlPropertyCommand, type DocxCommand } from '@/word/model'
import { invalid } from '../errors'

/** Writes a Custom XML part, once it is sound XML that can be found again. */
export function writeCustomXml(command: AiCommandInput): DocxCommand {
  const { namespace, localName, xml } = command as AiCommandInput & CustomXmlSelector & { readonly xml: string }
  let root
  try {
    // The callback throws, so what the scanner reports ends up in the catch below.
    root = scanOfficePartXml(xml, 'xml', (message) => {
      throw new Error(message)
    })
  } catch (error) {
    throw invalid(`The XML can't be read: ${(error as Error).message}`, { path: 'xml' })
  }
  // A root without a namespace counts as having the empty one.
  const { localName: name, namespaceURI = '' } = root
  if (name !== localName || namespaceURI !== namespace) {
    const found = `<${name}> in the namespace "${namespaceURI}"`
    throw invalid(`The root element must be what namespace and localName say; it is ${found}.`, { path: 'xml' })
  }
  return customXmlPropertyCommand({ namespace, localName }, xml)
}
