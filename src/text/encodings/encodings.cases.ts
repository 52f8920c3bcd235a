/*
 * Registers checks that several test runs can share. Three tables go from narrow to broad: fixed
 * bytes in both directions, a sweep over two-byte sequences, and whole texts whose encoding
 * decodeText must find without a hint. The last two get their bytes from encodeText, so a mistake
 * that writer and reader have in common shows only against the fixed bytes of the first.
 */
import { expect, test } from 'vitest'
import { decodeStrictly } from './decode'
import { decodeText } from './detect'
import { encodeText } from './encode'

/**
 * A string without pairs gives no bytes, as match returns null there; an odd last digit is
 * dropped.
 */
const bytesOf = (hex: string) => Uint8Array.from(hex.match(/[0-9a-f]{2}/gi) ?? [], (byte) => parseInt(byte, 16))

/** Runs in Node and in the browser, whose decoders differ. */
export function describeEncodings(): void {
  test.each([
    [
      'windows-1252',
      'Der Preis: 5 € – „günstig“',
      '4465722050726569733a20352080209620846756fc6e7374696793'.replace('56fc', 'fc'),
    ],
    ['gb18030', '中文，€㐀𠀀', 'd6d0cec4a3aca2e3' + '8139ee39' + '95328236'],
    ['big5', '十中文', 'a451a4a4a4e5'],
    ['shift_jis', '日本語ｶﾅ~\\', '93fa967b8ceab6c57e5c'],
    ['euc-kr', '한국어', 'c7d1b1b9beee'],
    ['utf-16le', 'a漢', '6100226f'],
    ['utf-16be', 'a漢', '00616f22'],
    ['windows-1251', 'Мир', 'cce8f0'],
  ])('%s writes and reads %j', (encoding, text, hex) => {
    const bytes = bytesOf(hex)
    expect(encodeText(text, encoding)).toEqual(bytes)
    expect(decodeStrictly(bytes, encoding)).toBe(text)
  })

  test.each(['gb18030', 'gbk', 'big5', 'shift_jis', 'euc-kr', 'windows-1252', 'windows-1251', 'iso-8859-2'])(
    'every character of %s survives writing and reading',
    (encoding) => {
      const lost: string[] = []
      let held = 0
      for (let lead = 0x80; lead < 0x100; lead++) {
        for (let trail = 0x40; trail < 0xff; trail++) {
          // A pair may be one double-byte character or two single ones, as in windows-1252. Trails
          // begin at 0x40, so gb18030's four-byte codes, whose second byte is an ASCII digit, are
          // left to the table above.
          const text = decodeStrictly(new Uint8Array([lead, trail]), encoding)
          if (text === undefined || /\ufffd/.test(text)) continue
          held++
          // Texts are compared, not bytes: shift_jis has more than one code for some characters,
          // and writing can pick just one.
          if (decodeStrictly(encodeText(text, encoding), encoding) !== text) lost.push(text)
        }
      }
      expect(lost).toEqual([])
      // Of 128 × 191 = 24,448 pairs, this many must decode, or an empty list of losses would prove
      // nothing.
      expect(held).toBeGreaterThan(5000)
    },
  )

  // Short texts give little to count. For "name,город\nIvan,Москва" in windows-1251, otherAlphabet
  // sees 11 letters with 18 neighbours of their kind and no ASCII letter beside them; windows-1251
  // then scores 7, windows-1255 5 and koi8-r 2.5.
  test.each([
    ['gb18030', '他们在北京工作，今年的收入比去年好。'],
    ['gb18030', '姓名,年龄\n王小明,23'],
    ['big5', '他們在臺北工作，今年的收入比去年好。'],
    ['big5', '姓名,電話'],
    ['shift_jis', 'これは日本語の文章です。カタカナも。'],
    ['shift_jis', '名前,住所'],
    ['euc-kr', '이것은 한국어로 쓴 글입니다. 날씨가 좋다.'],
    ['windows-1252', 'Größe und Maße: 5 € für Bücher'],
    ['windows-1252', 'Più città è così, på dansk: blåbærgrød'],
    ['windows-1252', 'ÄÖÜ äöü ß'],
    ['windows-1251', 'Привет, мир! Как дела?'],
    ['windows-1251', 'name,город\nIvan,Москва'],
    ['windows-1251', 'ВНИМАНИЕ! НЕ ВХОДИТЬ'],
    ['windows-1250', 'Nazwa;Cena\r\nMiód;18,90 zł\r\nŚwieca żółta;7,50 zł'],
    ['windows-1250', 'Příliš žluťoučký kůň úpěl ďábelské ódy'],
    ['windows-1250', 'Árvíztűrő tükörfúrógép'],
    ['windows-1252', '¿Qué tal? 5 m³, 1º y 2ª, £5; São João, ações'],
    ['koi8-r', 'Привет, мир! Как дела?'],
    ['koi8-r', 'name,город\nIvan,Москва'],
    ['windows-1253', 'Καλημέρα, τι κάνετε σήμερα;'],
    ['windows-1255', 'שלום, מה שלומך היום? מחיר;כמות'],
    ['windows-1256', 'القطعة;الكمية;السعر\r\nمصباح;12;3.5'],
    ['windows-1256', 'هذا نص للتجربة، وفيه كلمات كثيرة. Name: Plus'],
    ['euc-jp', 'これは日本語の文章です。カタカナも。'],
    ['euc-jp', '吾輩は猫である。名前はまだ無い。'],
    ['windows-1252', 'Le café est près de l’église'],
    ['windows-1252', 'x'.repeat(100_000) + ' déjà vu'],
    ['utf-8', 'Größe, 名前'],
    ['utf-16le', 'plain words\n'],
    ['utf-16be', '这是中文 text\n'],
  ])('%s is found out from %j', (encoding, text) => {
    expect(decodeText(encodeText(text, encoding))).toEqual({ text, encoding, hasByteOrderMark: false })
  })
}
