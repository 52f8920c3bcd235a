/*
 * Asks for a new file name while keeping the ending out of the person's hands: it is cut off
 * before the prompt and put back afterwards. The checks for a usable name stand apart from the
 * dialog.
 */
import { extensionOf } from './file-kinds'
import { textOf, type Workspace } from '../workspace'

/** Asks for a file name; its ending stays. Gives nothing when the person cancels. */
export async function promptFileName(
  workspace: Workspace,
  fileName: string,
  title: string,
): Promise<string | undefined> {
  const extension = extensionOf(fileName)
  // Taken from the name as written, with its dot: "Plan.DOCX" gives ".DOCX", though extension is
  // "docx". It is empty for a name without an ending.
  const suffix = extension && fileName.slice(-extension.length - 1)
  const name = await workspace.dialogs.prompt(textOf(workspace, 'name.label'), {
    title,
    value: suffix ? fileName.slice(0, -suffix.length) : fileName,
    ...(suffix && { description: textOf(workspace, 'name.keepsFormat', { suffix }) }),
    confirmLabel: textOf(workspace, 'name.confirm'),
    required: true,
    validate(value) {
      const fault = faultOfFileName(value)
      return fault && textOf(workspace, fault)
    },
  })
  return name === null ? undefined : completeFileName(name, suffix)
}

export function faultOfFileName(value: string): 'name.invalid' | 'name.specialCharacters' | undefined {
  const name = value.trim()
  if (name === '' || name === '.' || name === '..') return 'name.invalid'
  // oxlint-disable-next-line no-control-regex -- they are what is looked for
  return /[\\/:*?"<>|\u0000-\u001F]/.test(name) ? 'name.specialCharacters' : undefined
}

export function completeFileName(value: string, suffix: string): string {
  const name = value.trim()
  // An ending that was typed anyway isn't doubled, whatever its case. With ".docx", "plan.DOCX"
  // stays and "plan.v2" becomes "plan.v2.docx".
  return suffix && !name.toLowerCase().endsWith(suffix.toLowerCase()) ? name + suffix : name
}
