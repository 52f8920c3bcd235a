/**
 * Builds a one-page PDF as text when the module loads: numbered objects, a table of where each
 * starts, and a trailer.
 */
const objects = [
  '<</Type/Catalog/Pages 2 0 R>>',
  '<</Type/Pages/Kids[3 0 R]/Count 1>>',
  // A sheet of A4.
  '<</Type/Page/Parent 2 0 R/MediaBox[0 0 595.276 841.89]/Resources<<>>>>',
]

function write(): string {
  let file = '%PDF-1.7\n'
  const places = objects.map((object, index) => {
    // A string length serves as byte offset only while all text here is ASCII.
    const place = file.length
    file += `${index + 1} 0 obj\n${object}\nendobj\n`
    return `${String(place).padStart(10, '0')} 00000 n \n`
  })
  const count = objects.length + 1
  const table = `xref\n0 ${count}\n0000000000 65535 f \n${places.join('')}`
  // The table isn't part of `file`, so its length is where the table starts.
  return `${file}${table}trailer\n<</Size ${count}/Root 1 0 R>>\nstartxref\n${file.length}\n%%EOF\n`
}

/** What a new PDF begins with: one empty page. */
export const emptyPdf = new Blob([write()], { type: 'application/pdf' })
