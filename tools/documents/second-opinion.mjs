import { execFile, spawnSync } from 'node:child_process'
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'

const run = promisify(execFile)
const longest = 120_000

export const allSheets = 'csv:Text - txt - csv (StarCalc):44,34,76,1,,0,false,true,false,false,false,-1'
const targets = {
  docx: 'txt:Text (encoded):UTF8',
  docm: 'txt:Text (encoded):UTF8',
  rtf: 'txt:Text (encoded):UTF8',
  xlsx: allSheets,
  xlsm: allSheets,
  xls: allSheets,
  pptx: 'pdf',
  pptm: 'pdf',
  vsdx: 'pdf',
}

/** Whether LibreOffice reads files of that kind. */
export const hasSecondOpinion = (extension) => Object.hasOwn(targets, extension)

/** The text of a document as LibreOffice reads it: all sheets, slides or pages. */
export async function textByLibreOffice(bytes, extension, { trustsResults = false } = {}) {
  const files = await convertByLibreOffice(bytes, extension, targets[extension], trustsResults)
  const texts = [...files].sort(([a], [b]) => (a < b ? -1 : 1)).map(([, content]) => content)
  if (targets[extension] !== 'pdf') return texts.map((content) => new TextDecoder().decode(content)).join('\f')
  return pdfText(texts[0])
}

/** Every formula is calculated anew unless asked, or the two readings would differ by which results LibreOffice trusts. */
const settings = (trustsResults) => `<?xml version="1.0" encoding="UTF-8"?>
<oor:items xmlns:oor="http://openoffice.org/2001/registry">
<item oor:path="/org.openoffice.Office.Calc/Formula/Load"><prop oor:name="OOXMLRecalcMode" oor:op="fuse"><value>${trustsResults ? 1 : 0}</value></prop></item>
</oor:items>`

/** Formulas with the time in them say the same in every reading. */
const clock = ['-m', '-f', '2026-01-01 12:00:00']

/** The files that LibreOffice makes of a document, by name. It fails where LibreOffice can't open it. */
export async function convertByLibreOffice(bytes, extension, target, trustsResults = false) {
  const folder = await mkdtemp(join(tmpdir(), 'vornhall-opinion-'))
  try {
    const input = join(folder, `document.${extension}`)
    await writeFile(input, bytes)
    await mkdir(join(folder, 'profile', 'user'), { recursive: true })
    await writeFile(join(folder, 'profile', 'user', 'registrymodifications.xcu'), settings(trustsResults))
    const profile = `-env:UserInstallation=${pathToFileURL(join(folder, 'profile')).href}`
    const made = join(folder, 'made')
    const convert = ['soffice', '--headless', profile, '--convert-to', target, '--outdir', made, input]
    await run('faketime', [...clock, ...convert], {
      timeout: longest,
      env: { ...process.env, DONT_FAKE_MONOTONIC: '1' },
    })
    const names = await readdir(made).catch(() => [])
    if (names.length === 0) throw new Error('LibreOffice can’t open the document')
    return new Map(await Promise.all(names.map(async (name) => [name, await readFile(join(made, name))])))
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

async function pdfText(pdf) {
  const folder = await mkdtemp(join(tmpdir(), 'vornhall-opinion-'))
  try {
    await writeFile(join(folder, 'document.pdf'), pdf)
    const { stdout } = await run('pdftotext', [join(folder, 'document.pdf'), '-'], { maxBuffer: 1 << 28 })
    return stdout
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

/** Installs LibreOffice and the PDF tools where they are missing, from Debian's packages. */
export function installSecondOpinion() {
  const has = (program) => spawnSync('which', [program]).status === 0
  if (has('soffice') && has('pdftotext') && has('faketime')) return
  const parts = ['writer', 'calc', 'impress', 'draw'].map((part) => `libreoffice-${part}`)
  const apt = (...args) => {
    const [command, ...rest] = [...(process.getuid?.() === 0 ? [] : ['sudo']), 'apt-get', ...args]
    const { status } = spawnSync(command, rest, {
      stdio: 'inherit',
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    })
    if (status !== 0) throw new Error('LibreOffice could not be installed: install it and try again.')
  }
  apt('update', '-q')
  apt('install', '-qy', '--no-install-recommends', ...parts, 'poppler-utils', 'faketime')
}
