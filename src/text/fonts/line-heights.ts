/**
 * The height of a single-spaced line as a multiple of the font size, by family key. Documents keep the line height of
 * their own font though another one is drawn.
 *
 * The primary heights hold even against measured fonts; the secondary ones stand in where nothing could be measured.
 */
export const fontLineHeightRatios = {
  primary: table([
    [1, 'lucida console'],
    [1.1328, 'courier new', 'courier'],
    [1.1362, 'georgia'],
    [1.1499, 'arial'],
    [1.15, 'times new roman', 'times'],
    [1.1709, 'consolas'],
    [1.1724, 'cambria'],
    [1.2, 'helvetica'],
    [1.207, 'tahoma'],
    [1.2153, 'verdana'],
    [1.22, 'symbol'],
    [1.2207, 'calibri', 'calibri light', 'aptos', 'aptos display', 'aptos narrow', 'candara', 'constantia'],
    [1.2972, 'simsun', '宋体', 'nsimsun', '新宋体', 'simhei', '黑体', 'fangsong', '仿宋', 'kaiti', '楷体'],
    [1.2972, 'ms gothic', 'ms pgothic', 'ｍｓ ゴシック', 'ms ゴシック', 'ｍｓ ｐゴシック', 'ms pゴシック'],
    [1.3, 'ms mincho', 'ms pmincho', 'ｍｓ 明朝', 'ms 明朝', 'ｍｓ ｐ明朝', 'ms p明朝'],
    [1.3, 'batang', '바탕', 'batangche', '바탕체', 'gungsuh', '궁서', 'gungsuhche', '궁서체'],
    [1.3, 'dotum', '돋움', 'dotumche', '돋움체', 'gulim', '굴림', 'gulimche', '굴림체'],
    [1.3, 'mingliu', '細明體', 'pmingliu', '新細明體', 'fangsong_gb2312', '仿宋_gb2312', 'kaiti_gb2312', '楷体_gb2312'],
    [1.33, 'segoe ui'],
    [1.3547, 'dengxian', '等线'],
    [1.3936, 'comic sans ms'],
    [1.4102, 'arial black'],
    [1.44, 'yu gothic', '游ゴシック', 'yu mincho', '游明朝'],
    [1.65, 'microsoft yahei ui', 'meiryo ui'],
    [1.7158, 'microsoft yahei', '微软雅黑'],
    [1.7298, 'malgun gothic'],
    [1.73, 'microsoft jhenghei', '微軟正黑體', 'yu gothic ui', '맑은 고딕'],
    [1.74, 'stzhongsong', '华文中宋'],
    [1.95, 'meiryo', 'メイリオ'],
  ]),
  secondary: table([
    [0.915, 'footlight mt'],
    [1, 'webdings', 'stencil', 'mistral', 'britannic'],
    [1.0542, 'wingdings 2'],
    [1.1099, 'wingdings'],
    [1.1338, 'franklin gothic', 'franklin gothic book', 'franklin gothic medium', 'franklin gothic demi'],
    [1.1338, 'franklin gothic heavy'],
    [1.1387, 'wingdings 3'],
    [1.1724, 'cambria math'],
    [1.2207, 'aptos black', 'aptos extrabold', 'aptos light', 'aptos semibold'],
    [1.3301, 'segoe ui symbol', 'segoe ui historic'],
    [1.5366, 'lucida sans unicode'],
    [1.6797, 'mangal'],
    [1.8608, 'myanmar text'],
    [1.9062, 'gautami'],
    // The open fonts that come with the application, from their own data.
    [1.1328, 'cousine', 'liberation mono'],
    [1.1499, 'arimo', 'tinos', 'liberation sans', 'liberation serif'],
    [1.15, 'caladea'],
    [1.2207, 'carlito'],
    [1.362, 'noto sans', 'noto serif'],
    [1.437, 'noto serif sc'],
    [1.448, 'noto sans sc'],
  ]),
} as const

function table(rows: readonly (readonly [number, ...string[]])[]): ReadonlyMap<string, number> {
  return new Map(rows.flatMap(([height, ...keys]) => keys.map((key) => [key, height] as const)))
}
