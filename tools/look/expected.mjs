/*
 * Finds the picture to compare with and returns it as a data URL, so that nothing on disk is
 * needed afterwards. Kept images pass unchanged; PDFs, kept or freshly converted, go through
 * `pdftoppm` for the one page. Conversion happens in a temporary folder that is removed even on
 * failure.
 */
import { execFile } from 'node:child_process'
import { access, mkdtemp, readdir, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, extname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'

const run = promisify(execFile)

const pictures = { '.png': 'image/png', '.jpg': 'image/jpeg', '.svg': 'image/svg+xml' }

/**
 * What a document should look like: the rendering in `expected/` beside it, else LibreOffice's.
 * Gives a data URL and where it comes from, or only a remark.
 */
export async function expectedPicture(file, page) {
  const folder = join(dirname(file), 'expected')
  // A missing folder counts as an empty one.
  const names = await readdir(folder).catch(() => [])
  // The order of endings decides, not that of the folder: `a.docx.png` comes before `a.docx.pdf`.
  const kept = [...Object.keys(pictures), '.pdf']
    .map((ending) => names.find((name) => name.startsWith(basename(file)) && name.endsWith(ending)))
    .find((name) => name !== undefined)
  if (kept) return { source: `expected: ${kept}`, url: await pictureOf(join(folder, kept), page) }

  const work = await mkdtemp(join(tmpdir(), 'vornhall-look-'))
  try {
    // A profile of its own keeps this run apart from a LibreOffice that is already open.
    const profile = pathToFileURL(join(work, 'profile')).href
    const options = ['--headless', `-env:UserInstallation=${profile}`, '--convert-to', 'pdf', '--outdir', work, file]
    await run('soffice', options, { timeout: 120_000 })
    const made = join(work, `${basename(file, extname(file))}.pdf`)
    // `soffice` can end without an error and still write nothing; this turns that into the remark
    // below.
    await access(made)
    return { source: 'LibreOffice', url: await pictureOf(made, page) }
  } catch (error) {
    return { source: `nothing to compare with (${String(error.message).split('\n', 1)[0]})` }
  } finally {
    await rm(work, { recursive: true, force: true })
  }
}

async function pictureOf(file, page) {
  const type = pictures[extname(file)]
  if (type) return `data:${type};base64,${(await readFile(file)).toString('base64')}`
  const options = ['-png', '-r', '96', '-f', String(page), '-l', String(page), '-singlefile', file]
  // The picture arrives on standard output, far larger than Node's default buffer allows; this
  // permits 256 MiB.
  const { stdout } = await run('pdftoppm', options, { encoding: 'buffer', maxBuffer: 1 << 28 })
  return `data:image/png;base64,${stdout.toString('base64')}`
}
