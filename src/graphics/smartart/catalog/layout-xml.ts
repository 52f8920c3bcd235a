/*
 * Builds the text of a built-in SmartArt layout definition. The id leads to a catalog entry, the
 * entry's family to a definition tree, and the tree is written out after a header made from the
 * entry and three copies of the same sample data. Finished texts stay in a map for as long as the
 * module lives.
 */
import { attributeText, declaredPrefixes } from '@/ooxml'
import { definitionElementXml } from '../definition/definition-element'
import { builtInDefinition } from './definitions'
import { withSingleNodes } from './definitions/merge'
import { smartArtLayoutEntry } from './layout-catalog'

/** A few empty points, which programs show as a preview. */
const SAMPLE =
  '<dgm:dataModel><dgm:ptLst><dgm:pt modelId="0" type="doc"/><dgm:pt modelId="1"/><dgm:pt modelId="2"/></dgm:ptLst>' +
  '<dgm:cxnLst><dgm:cxn modelId="3" srcId="0" destId="1" srcOrd="0" destOrd="0"/><dgm:cxn modelId="4" srcId="0" destId="2" srcOrd="1" destOrd="0"/></dgm:cxnLst>' +
  '<dgm:bg/><dgm:whole/></dgm:dataModel>'

/**
 * Keyed by family id and not by the id that was asked for, so both ways of naming a layout share
 * one text.
 */
const texts = new Map<string, string>()

/** The text of a built-in layout as documents hold it, by its family or whole name; nothing where there is none. */
export function drawingmlOfficeSmartArtLayoutXml(id: string | undefined): string | undefined {
  const entry = smartArtLayoutEntry(id)
  const definition = entry && builtInDefinition(entry.familyId)
  // Either step can fail: the id may have no entry, or the entry's family no definition.
  if (!entry || !definition) return undefined
  const known = texts.get(entry.familyId)
  if (known) return known
  const categories = entry.categories.map(({ category, priority }) => `<dgm:cat type="${category}" pri="${priority}"/>`)
  const text =
    '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>' +
    `<dgm:layoutDef${declaredPrefixes('dgm a')} uniqueId="${entry.uniqueId}">` +
    `<dgm:title val="${attributeText(entry.name)}"/><dgm:desc val=""/><dgm:catLst>${categories.join('')}</dgm:catLst>` +
    `<dgm:sampData useDef="1">${SAMPLE}</dgm:sampData><dgm:styleData>${SAMPLE}</dgm:styleData><dgm:clrData>${SAMPLE}</dgm:clrData>` +
    `${withSingleNodes(definition).children.map(definitionElementXml).join('')}</dgm:layoutDef>`
  texts.set(entry.familyId, text)
  return text
}
