const sheet =
  'M6 22a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2h8a2.4 2.4 0 0 1 1.7.7l3.6 3.6a2.4 2.4 0 0 1 .7 1.7v12a2 2 0 0 1-2 2ZM14 2v5a1 1 0 0 0 1 1h5'

export type FileType = 'document' | 'spreadsheet' | 'presentation' | 'diagram' | 'image' | 'markdown' | 'html' | 'pdf'

/** A sheet with a mark for its kind: path data on a 24-unit grid, to be stroked 1.5 wide. */
export const fileTypeDrawings: Readonly<Record<FileType, string>> = {
  document: `${sheet}M8 13h8M8 17h5.5`,
  spreadsheet: `${sheet}M8 12h8v6.5H8ZM8 15.25h8M12 12v6.5`,
  presentation: `${sheet}M7.75 12h8.5v4.75h-8.5ZM12 16.75v2M10 18.75h4`,
  diagram: `${sheet}M7.5 11.5H11V15H7.5ZM13 15.5h3.5V19H13ZM9.25 15v2.25H13`,
  image: `${sheet}M7.5 18.5l3-4 2.2 2.6 1.3-1.6 2.5 3ZM14.5 12.2h0`,
  markdown: `${sheet}M7 17.5V13l2 2.4 2-2.4v4.5M15 13v4.5M13.4 16l1.6 1.6 1.6-1.6`,
  html: `${sheet}M10 13l-2.25 2.5L10 18M14 13l2.25 2.5L14 18`,
  pdf: `${sheet}M10 18.5V12h2.4a1.9 1.9 0 0 1 0 3.8H10`,
}
