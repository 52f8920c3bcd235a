/*
 * Checks the import rules of the linter's configuration by running the real linter over generated
 * files. Each case stands for a place below src, and each path it lists is written there once per
 * import form, in a file of its own. The names of files with refused paths are collected on the
 * way and compared with the files that the linter complains about. A rule that is too lax and one
 * that is too strict therefore both fail the test.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { root } from './root.mjs'

/** File below src → what it may import, and what the linter must refuse. */
const cases: Record<string, { allowed?: string[]; refused: string[] }> = {
  'ooxml/a.ts': { refused: ['@/text/numbers', '@/core/ai', 'vue', './view/page'] },
  'text/numbers/a.ts': { allowed: ['@/ooxml', '@/text/fonts'], refused: ['@/ooxml/zip/zip', '@/graphics/shapes'] },
  'text/fonts/view/a.ts': { allowed: ['vue', '@/ui/base', '@/core/host'], refused: ['@/app', '@/word'] },
  'graphics/charts/a.ts': { allowed: ['@/text/numbers'], refused: ['@/ui/base', './view', '@/text/numbers/format'] },
  'kernels/xlsx/a.ts': {
    allowed: ['@/ooxml', '@/text/numbers', '@/kernels/frame', '@/spreadsheet/session/model', '@/word/model'],
    refused: ['@/core/kernels', '@/spreadsheet', '@/kernels/pdf', '@/graphics/charts/view', 'vue'],
  },
  'core/host/a.ts': { allowed: ['@/core/ai', '@/ooxml'], refused: ['@/ui/base', '@/app', '@/core/ai/answers/error'] },
  'ui/shell/A.vue': { allowed: ['@/ui/base', '@/core/host'], refused: ['@/word', '@/ui/base/theme/colors'] },
  'spreadsheet/a.ts': {
    allowed: ['@/word', '@/word/layout', '@/graphics/charts/view', '@/ui/tools'],
    refused: ['@/app', '@/word/layout/rules', '@/kernels/xlsx'],
  },
  'app/a.ts': {
    allowed: ['@/spreadsheet', '@/spreadsheet/editor', '@/core/artifacts', '@/readers/text'],
    refused: ['@/spreadsheet/grid', '@/kernels/xlsx'],
  },
  'app/a.test.ts': { allowed: ['@/kernels/xlsx', '@/core/kernels'], refused: ['@/core/kernels/instance'] },
}

/** Every way to name another module, so that none is a way round. */
const forms = [
  (path: string) => `import { a } from '${path}'\nexport const b = a`,
  (path: string) => `import type { A } from '${path}'\nexport type B = A`,
  (path: string) => `export { a } from '${path}'`,
  (path: string) => `export const load = () => import('${path}')`,
]

test('the linter refuses imports against the layers, in every form', () => {
  const folder = mkdtempSync(join(tmpdir(), 'layers-'))
  try {
    const expected: string[] = []
    for (const [file, { allowed = [], refused }] of Object.entries(cases)) {
      for (const path of [...allowed, ...refused]) {
        for (const [index, form] of forms.entries()) {
          // A kernel's types are welcome everywhere.
          if (path === '@/kernels/xlsx' && index === 1) continue
          // A folder per form and path keeps the files apart while they stay below the layer under
          // test: form 0 of "@/text/numbers" for "ooxml/a.ts" becomes
          // "src/ooxml/0--text-numbers/a.ts". The file's own name is kept, since endings such as
          // ".test.ts" have cases of their own.
          const name = join('src', dirname(file), `${index}-${path.replaceAll(/\W+/g, '-')}`, file.split('/').at(-1)!)
          mkdirSync(join(folder, dirname(name)), { recursive: true })
          const code = form(path)
          writeFileSync(join(folder, name), file.endsWith('.vue') ? `<script lang="ts">\n${code}\n</script>` : code)
          if (refused.includes(path)) expected.push(name)
        }
      }
    }
    // The configuration is copied beside the generated src, so that the linter, started in this
    // folder, finds it there.
    writeFileSync(join(folder, '.oxlintrc.json'), readFileSync(join(root, '.oxlintrc.json')))
    symlinkSync(join(root, 'node_modules'), join(folder, 'node_modules'))
    // A line of the report starts with the file's path, up to the first colon. Other rules may
    // complain about these tiny files too, so only lines naming the import rule count, and the set
    // below merges several complaints about one file.
    const refusals = lint(folder)
      .filter((line) => line.includes('no-restricted-imports'))
      .map((line) => line.split(':')[0])
    expect([...new Set(refusals)].sort()).toEqual(expected.sort())
  } finally {
    rmSync(folder, { recursive: true })
  }
})

/**
 * Gives the lines of the linter's report, with paths relative to the folder. Complaints make the
 * linter exit with a failure, which execFileSync throws as an error that carries the output, so
 * the report is read in the catch.
 */
function lint(folder: string): string[] {
  try {
    execFileSync(process.execPath, [join(root, 'node_modules/oxlint/bin/oxlint'), '-f', 'unix', 'src'], {
      cwd: folder,
      encoding: 'utf8',
    })
    return []
  } catch (error) {
    return (error as { stdout: string }).stdout.split('\n')
  }
}
