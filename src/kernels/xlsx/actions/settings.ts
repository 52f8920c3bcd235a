/*
 * Carries out the actions on settings of sheets and of the workbook: defined names, page and print
 * setup, protection, external links, locale and calculation. Settings of a sheet are merged and
 * handed to context.set, those of the workbook to workbook.change. Names and links are harder,
 * since formulas refer to them: renaming, defining a name that looked like a function and deleting
 * a link first send a change through followChange and only then replace the list. Deleted names
 * are remembered in the context, so that defining one again can bring its attributes back.
 */
import type { ExternalLink, PageSetup } from '@/spreadsheet/session/model'
import { normalizeLocaleSettings } from '@/text/numbers'
import type { ReferenceChange } from '../calculation'
import { fixToSheet, functionNames } from '../formula'
import { areaName } from '../package/references'
import { SHEET_PROTECTION_FLAGS } from '../package/read/sheet-settings'
import { finish } from '@/kernels/frame'
import { checkPassword, hashPassword } from '../protection/passwords'
import { type Area, WHOLE_SHEET } from '../store'
import { type ActionContext, type ActionHandlers, areaOf } from './context'
import { followChange } from './follow-change'
import { checkName, isValidName } from './tables'

export const settingHandlers: ActionHandlers = {
  'name.define'({ name, formula, scopeSheetId, previousName = name, seenOn }, context) {
    if (!isValidName(name)) checkName(context, name)
    const sheet = scopeSheetId === undefined ? undefined : context.sheet(scopeSheetId).key
    // A difference in case alone is no rename, since names match regardless of case; the entry is
    // then simply replaced below. A real rename has to come first, so that the new name is found
    // as an existing one.
    if (previousName.toLowerCase() !== name.toLowerCase()) renameName(context, previousName, name, sheet)
    const { names, sheets } = context.workbook.content
    // A name is identified by its scope and its text together, so the same text can stand for the
    // workbook and for a single sheet.
    const isSame = (one: (typeof names)[number]) => one.sheet === sheet && one.name.toLowerCase() === name.toLowerCase()
    if (!names.some(isSame)) {
      if (sheet === undefined) checkName(context, name)
      // A new name that equals a function's may already stand in formulas that were read with the
      // function in mind.
      if (functionNames().includes(name.toUpperCase())) meanName(context, name, sheet)
    }
    // Names have no cell of their own, so the formula is read as seen from the first cell of the
    // scope's sheet, or of the first sheet.
    const place = { sheet: sheet ?? sheets[0]!.key, row: 0, column: 0 }
    const { activeSheet } = context.workbook.content
    const isSeen = ({ key }: { readonly key: number }) => (seenOn ? `sheet-${key}` === seenOn : key === activeSheet)
    // A name for one sheet is fixed to that sheet. One for the workbook takes the sheet it was
    // seen on, or the active one, and the first sheet if neither is found.
    const seen = (sheet === undefined ? sheets.find(isSeen) : context.workbook.sheet(sheet))?.name ?? sheets[0]!.name
    const source = fixToSheet(context.engine.read(formula, place).source, seen)
    // Attributes that aren't part of the action carry over from the entry being replaced or,
    // failing that, from a deleted one of the same name. The memory goes by name alone, without
    // the scope.
    const { attributes } = names.find(isSame) ?? context.deletedNames.get(name.toLowerCase()) ?? {}
    context.deletedNames.delete(name.toLowerCase())
    const next = { name, source, ...(sheet === undefined ? {} : { sheet }), ...(attributes && { attributes }) }
    // An existing name is replaced where it stands, so the order of the list stays; a new one goes
    // to the end.
    context.workbook.change({
      names: names.some(isSame) ? names.map((one) => (isSame(one) ? next : one)) : [...names, next],
    })
    return 1
  },

  'name.delete'({ name, scopeSheetId }, context) {
    const { names } = context.workbook.content
    const sheet = scopeSheetId === undefined ? undefined : context.sheet(scopeSheetId).key
    const isMeant = (one: (typeof names)[number]) =>
      one.sheet === sheet && one.name.toLowerCase() === name.toLowerCase()
    const deleted = names.find(isMeant)
    if (!deleted) throw new Error(`Name not found: ${name}`)
    context.deletedNames.set(name.toLowerCase(), deleted)
    context.workbook.change({ names: names.filter((one) => !isMeant(one)) })
    return 1
  },

  'page.setup.set'({ sheet: reference, setup }, context) {
    const sheet = context.edit(reference)
    context.set(sheet, { pageSetup: mergePageSetup(sheet.settings.pageSetup, setup) })
    return 1
  },
  'page.margins.set'({ sheet: reference, margins }, context) {
    const sheet = context.edit(reference)
    // Margins that aren't given keep their values; the header and print options below work the
    // same way.
    context.set(sheet, { pageMargins: { ...sheet.settings.pageMargins, ...margins } })
    return 1
  },
  'headerFooter.set'({ sheet: reference, value }, context) {
    const sheet = context.edit(reference)
    context.set(sheet, { headerFooter: { ...sheet.settings.headerFooter, ...value } })
    return 1
  },
  'print.options.set'({ sheet: reference, options }, context) {
    const sheet = context.edit(reference)
    context.set(sheet, { printOptions: { ...sheet.settings.printOptions, ...options } })
    return 1
  },
  'print.area.set'({ sheet, ranges }, context) {
    context.set(context.edit(sheet), { printArea: ranges.map((range) => areaName(areaOf(range))) })
    return 1
  },
  'print.area.clear'({ sheet }, context) {
    context.set(context.edit(sheet), { printArea: undefined })
    return 1
  },
  'print.titles.set'({ sheet, rows, columns }, context) {
    // A side that isn't given stays as it is, while one given as empty text becomes undefined and
    // is thereby cleared.
    context.set(context.edit(sheet), {
      ...(rows === undefined ? {} : { printTitleRows: titles(rows, /^\$?(\d+)(?::\$?(\d+))?$/, 'rows') }),
      ...(columns === undefined
        ? {}
        : { printTitleColumns: titles(columns, /^\$?([A-Za-z]{1,3})(?::\$?([A-Za-z]{1,3}))?$/, 'columns') }),
    })
    return 1
  },
  'pageBreaks.set'({ sheet, axis, breaks }, context) {
    // Duplicates go, and the comparison is by number, because sorting without it would put 10
    // before 9. An empty list is stored as undefined.
    const sorted = [...new Set(breaks)].sort((one, other) => one - other)
    context.set(context.edit(sheet), {
      [axis === 'row' ? 'rowPageBreaks' : 'columnPageBreaks']: sorted.length ? sorted : undefined,
    })
    return 1
  },

  'protection.sheet.set'({ sheet: reference, options = {} }, context) {
    const sheet = context.edit(reference)
    // The password is split off so that only its salted hash gets into the settings. The flags
    // that are given override the usual ones.
    const { password, ...flags } = options
    context.set(sheet, {
      protection: {
        enabled: true,
        ...SHEET_PROTECTION_FLAGS,
        ...flags,
        ...(password ? { hash: hashPassword(password, context.newSalt()) } : {}),
      },
    })
    return 1
  },
  'protection.sheet.clear'({ sheet: reference, password }, context) {
    const sheet = context.edit(reference)
    // The result of the check isn't used, so only an error thrown there can keep the protection in
    // place. That is why it comes before the change.
    checkPassword(sheet.settings.protection?.hash, password)
    context.set(sheet, { protection: undefined })
    return 1
  },
  'protection.workbook.set'({ options = {} }, context) {
    const { password, lockStructure = true, lockWindows = false } = options
    const hash = password ? { hash: hashPassword(password, context.newSalt()) } : {}
    context.workbook.change({ protection: { enabled: true, lockStructure, lockWindows, ...hash } })
    return 1
  },
  'protection.workbook.clear'({ password }, context) {
    checkPassword(context.workbook.content.protection?.hash, password)
    context.workbook.change({ protection: undefined })
    return 1
  },

  'externalLink.create'({ target, options = {} }, context) {
    const { externalLinks } = context.workbook.content
    // The name is what follows the last slash or backslash, as in "reports/budget.xlsx", which
    // gives "budget.xlsx"; without either, the index of -1 plus 1 takes the whole target. Options
    // may override the name and the sheets, but not the id or the target.
    const link: ExternalLink = {
      name: target.slice(Math.max(target.lastIndexOf('/'), target.lastIndexOf('\\')) + 1),
      sheetNames: Object.keys(options.cachedValues ?? {}),
      cachedValues: {},
      ...options,
      id: context.newId('link'),
      target,
    }
    context.workbook.change({ externalLinks: [...externalLinks, link] })
    context.created.add(link.id)
    return 1
  },
  'externalLink.update'({ link: id, patch }, context) {
    const link = findLink(context, id)
    const next = { ...link, ...patch }
    context.workbook.change({
      externalLinks: context.workbook.content.externalLinks.map((one) => (one === link ? next : one)),
    })
    return 1
  },
  'externalLink.delete'({ link: id }, context) {
    const { workbook } = context
    const { externalLinks } = workbook.content
    const index = externalLinks.indexOf(findLink(context, id))
    // The change counts links from 1, so the first one in the list is number 1.
    const change = { type: 'deleteLink', number: index + 1 } as const
    // Formulas that need the link have to become values first, while it is still there. Then the
    // other formulas follow the change, and the list itself is shortened last.
    for (const { key } of workbook.content.sheets) keepResults(context, key, change)
    finish(followChange(context, change, -1, (row, column) => [row, column]))
    workbook.change({ externalLinks: externalLinks.filter((_, place) => place !== index) })
    return 1
  },

  'locale.set'({ settings }, context) {
    // An empty text takes a setting back.
    const own = Object.fromEntries(
      Object.entries({ ...context.workbook.content.ownLocale, ...settings }).filter(([, value]) => value !== ''),
    ) as typeof settings
    // The workbook keeps both the settings that were chosen and the normalized form, so that a
    // later change can start from the choices alone.
    context.workbook.change({ ownLocale: own, locale: normalizeLocaleSettings(own) })
    return 1
  },
  'calculation.set'({ settings }, context) {
    context.workbook.change({ calculation: { ...context.workbook.content.calculation, ...settings } })
    return 1
  },
}

/** Formulas that were typed before the name existed took it for a function, such as "Price" or "Rate". */
function meanName(context: ActionContext, name: string, sheet: number | undefined): void {
  // Both ends of the rename are the same name: nothing is called differently, but the formulas go
  // through followChange once more.
  const change = { type: 'renameName', from: name, to: name, sheet } as const
  finish(followChange(context, change, -1, (row, column) => [row, column]))
}

function renameName(context: ActionContext, from: string, to: string, sheet: number | undefined): void {
  // Both names are looked up in the same scope, and the errors come before anything is changed.
  const { names } = context.workbook.content
  const known = (name: string) =>
    names.find((one) => one.sheet === sheet && one.name.toLowerCase() === name.toLowerCase())
  const old = known(from)
  if (!old) throw new Error(`Name not found: ${from}`)
  if (known(to)) throw new Error(`The name "${to}" is taken`)
  if (sheet === undefined) checkName(context, to)
  finish(followChange(context, { type: 'renameName', from, to, sheet }, -1, (row, column) => [row, column]))
  // The list is read again, because following the change may have replaced it. The stored spelling
  // is compared, as the given one can differ in case.
  context.workbook.change({
    names: context.workbook.content.names.map((one) =>
      one.sheet === sheet && one.name === old.name ? { ...one, name: to } : one,
    ),
  })
}

/**
 * Fitting to pages is on when a number of pages is above 0. The page setup form sends all three numbers even where
 * nothing was touched: its usual values change nothing on a sheet that isn't fitted.
 */
function mergePageSetup(old: PageSetup = {}, patch: PageSetup): PageSetup {
  const { scale, fitToWidth, fitToHeight, ...rest } = patch
  const next = { ...old, ...rest }
  const isFitted = (old.fitToWidth ?? 0) > 0 || (old.fitToHeight ?? 0) > 0
  // These are the untouched values of the form. On a sheet that isn't fitted they leave an earlier
  // scale such as 80 in place.
  if (scale === 100 && fitToWidth === 1 && fitToHeight === 0 && !isFitted) return next
  // A scale and fitting exclude each other, so all three numbers are taken out and only the ones
  // that apply are put back.
  const { scale: _, fitToWidth: __, fitToHeight: ___, ...plain } = next
  if (scale !== undefined && scale !== 100) {
    if (!(scale >= 10 && scale <= 400)) throw new Error('The scale lies between 10 and 400 percent')
    // A scale other than 100 wins over numbers of pages in the same patch and ends fitting.
    return { ...plain, scale }
  }
  // A number that isn't given keeps its old value: a sheet fitted to 1 page across that gets a
  // height of 2 ends up with 1 and 2.
  const width = fitToWidth ?? old.fitToWidth ?? 0
  const height = fitToHeight ?? old.fitToHeight ?? 0
  if (width > 0 || height > 0) return { ...plain, fitToWidth: width, fitToHeight: height }
  // Without fitting, an old scale survives only if the patch says nothing about the scale and the
  // sheet wasn't fitted before. A scale of 100 is stored by leaving it out.
  return scale === undefined && old.scale !== undefined && !isFitted ? next : plain
}

function titles(text: string, shape: RegExp, what: string): string | undefined {
  if (!text.trim()) return undefined
  const match = shape.exec(text.trim())
  if (!match) throw new Error(`Print titles must be whole ${what}: ${text}`)
  // A single row or column stands for both ends: "3" gives "$3:$3", and "a:c" gives "$A:$C".
  const [, first = '', last = first] = match
  return `$${first.toUpperCase()}:$${last.toUpperCase()}`
}

/** Formulas that a change would break become the values that they have. */
function keepResults({ workbook, engine }: ActionContext, key: number, change: ReferenceChange): void {
  // Cells can share a formula by its number, so each formula is tested once, at the place that is
  // stored with it, and the answer serves all its cells.
  const isBroken = new Map<number, boolean>()
  const { cells, arrays } = workbook.sheet(key)!
  const broken: Area[] = []
  cells.forEachIn(WHOLE_SHEET, (row, column) => {
    const number = cells.formula(row, column)
    // Numbers of 0 and below mean that the cell has no formula to look at.
    if (number <= 0) return
    if (!isBroken.has(number)) {
      const { source, ...place } = workbook.formulas.get(number)
      isBroken.set(number, engine.adjustSource(source, { sheet: key, ...place }, change).isChanged)
    }
    if (isBroken.get(number)) broken.push({ top: row, left: column, bottom: row, right: column })
  })
  // The sheet is opened for editing only if something breaks, and only after the walk over its
  // cells has ended.
  if (!broken.length) return
  const sheet = workbook.edit(key)
  for (const cell of broken) {
    // If the cell is the top left one of an array formula, the whole area loses its formula
    // together; otherwise the area is the cell alone and the number is undefined.
    const [number, area = cell] = [...arrays].find(([, { top, left }]) => top === cell.top && left === cell.left) ?? []
    for (let row = area.top; row <= area.bottom; row++) {
      // Only the formula is taken away here; the value of the cell isn't written, which is how the
      // result remains.
      for (let column = area.left; column <= area.right; column++) sheet.cells.setFormula(row, column, 0)
    }
    if (number) sheet.arrays = new Map([...sheet.arrays].filter(([other]) => other !== number))
    workbook.dirty.addArea(key, area)
  }
}

function findLink({ workbook }: ActionContext, id: string): ExternalLink {
  // A link can be given by its id or its name, and the first match in the list counts.
  const link = workbook.content.externalLinks.find((one) => one.id === id || one.name === id)
  if (!link) throw new Error(`Link not found: ${id}`)
  return link
}
