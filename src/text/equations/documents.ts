/*
 * Collects the equations of Office files and checks that they survive being written and read
 * again. Opening a file scans its XML parts for Office Math and imports each piece into a tree.
 * The checks then send those trees through OMML and LaTeX and compare formula keys, or just render
 * MathML, where failing means throwing.
 */
import type { DocumentKind } from '../../../tools/documents/kind'
import { OpenXmlPackage, XmlScanner } from '@/ooxml'
import { mathFormulaKey } from './formula'
import { parseMathLinear } from './linear-parser'
import { serializeMathLinear } from './linear-writer'
import { renderMathAstMathMl } from './math-ml'
import { OFFICE_MATH_NS } from './omml'
import { exportMathAstOmml } from './omml-export'
import { type ImportedMath, importOmmlMathAst } from './omml-import'

/** The equations of a document. */
export const documents: DocumentKind<readonly ImportedMath[]> = {
  extensions: ['docx', 'docm', 'pptx', 'pptm'],
  open(bytes) {
    const file = new OpenXmlPackage(bytes)
    return [...file.entries.keys()]
      .filter((path) => path.endsWith('.xml'))
      .flatMap((path) => equationsOf(file.load(path)!))
      .map((text) => importOmmlMathAst(text))
  },
  checks: {
    'OMML says the same after reading and writing': (equations) => {
      for (const { root } of equations) {
        const again = importOmmlMathAst(exportMathAstOmml(root)).root
        // The message is the equation in linear form, which tells which one of the file failed.
        if (mathFormulaKey(again) !== mathFormulaKey(root)) throw new Error(serializeMathLinear(root))
      }
    },
    'LaTeX says the same, but for foreign content': (equations) => {
      for (const { root, compatibility } of equations) {
        if (compatibility.level === 'opaque') continue
        const text = serializeMathLinear(root, 'latex')
        const again = parseMathLinear({ text, syntax: 'latex', multiline: 'equationArray' })
        // Errors count on their own, because the parser returns a tree even for text that it
        // didn't fully understand.
        if (again.errors.length || mathFormulaKey(again.root) !== mathFormulaKey(root)) throw new Error(text)
      }
    },
    'MathML can be made': (equations) => equations.forEach(({ root }) => renderMathAstMathMl(root)),
  },
}

function equationsOf(text: string): string[] {
  // Names the namespace "m" whatever prefix the part itself declares, so the comparisons below can
  // rely on it.
  const xml = new XmlScanner(text, { prefixes: { [OFFICE_MATH_NS]: 'm' } })
  const equations: string[] = []
  while (xml.next()) {
    if (xml.kind !== 'start' || (xml.name !== 'm:oMathPara' && xml.name !== 'm:oMath')) continue
    // Must be read before skip, which moves the scanner on to the end of the element. Skipping
    // also keeps an m:oMath within an m:oMathPara from being collected a second time.
    const { start } = xml
    xml.skip()
    equations.push(text.slice(start, xml.end))
  }
  return equations
}
