/** The smallest PDF and Word documents that their viewers accept. */
import { strToU8, zipSync } from 'fflate'

/** One page of Latin text, the first line as its heading. `catalog` holds further entries of the document's catalog. */
export function makePdf([heading = '', ...lines]: string[], catalog = ''): Buffer {
  // Parentheses delimit a PDF string and the backslash escapes, so all three need a backslash in
  // front.
  const show = (text: string) => `(${text.replace(/[()\\]/g, '\\$&')}) Tj`
  const body = lines.map((line) => `0 -24 Td ${show(line)}`).join(' ')
  // `Td` moves relative to the start of the previous line. The heading sits at 750, and 12 and
  // then 24 further down puts the first line at 714.
  const text = `BT /F1 24 Tf 72 750 Td ${show(heading)} /F1 12 Tf 0 -12 Td ${body} ET`
  // The position sets the object's number, as the first becomes `1 0 obj`. References such as `2 0
  // R` break if the order changes.
  const objects = [
    `<< /Type /Catalog /Pages 2 0 R ${catalog} >>`,
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents 4 0 R /Resources << /Font << /F1 5 0 R >> >> >>',
    `<< /Length ${text.length} >>\nstream\n${text}\nendstream`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
  ]
  let pdf = '%PDF-1.4\n'
  let table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n`
  for (const [index, object] of objects.entries()) {
    // Noted before the object is appended, so it is the offset where the object begins: 9 for the
    // first, right after the header. Entries must be exactly 20 bytes, hence the padding and the
    // space before the line break.
    table += `${String(pdf.length).padStart(10, '0')} 00000 n \n`
    pdf += `${index + 1} 0 obj\n${object}\nendobj\n`
  }
  const trailer = `trailer\n<< /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${pdf.length}\n%%EOF\n`
  // Latin-1 writes one byte per character, which makes the string lengths above valid as byte
  // offsets and as the stream's length.
  return Buffer.from(pdf + table + trailer, 'latin1')
}

const SCHEMAS = 'http://schemas.openxmlformats.org'
const RELATIONS = `${SCHEMAS}/officeDocument/2006/relationships`

/**
 * Numeric references need no entity names: `&` becomes `&#38;`.
 */
const escapeXml = (text: string) => text.replace(/[<>&"]/g, (mark) => `&#${mark.charCodeAt(0)};`)
/**
 * `look` is inserted as markup, while the text is escaped.
 */
const run = (text: string, look = '') => `<w:r><w:rPr>${look}</w:rPr><w:t>${escapeXml(text)}</w:t></w:r>`
const paragraph = (runs: string) => `<w:p><w:pPr><w:spacing w:after="200"/></w:pPr>${runs}</w:p>`
const relations = (entries: string) =>
  strToU8(`<Relationships xmlns="${SCHEMAS}/package/2006/relationships">${entries}</Relationships>`)

export function makeDocx(heading: string, paragraphs: string[], ...links: { text: string; href: string }[]) {
  const body = [
    run(heading, '<w:b/><w:sz w:val="36"/>'),
    ...paragraphs.map((text) => run(text)),
    ...links.map(
      ({ text }, id) => `<w:hyperlink r:id="link${id}">${run(text, '<w:u w:val="single"/>')}</w:hyperlink>`,
    ),
  ]
  // Sizes are in twentieths of a point, which makes this an A4 page.
  const page = '<w:sectPr><w:pgSz w:w="11906" w:h="16838"/></w:sectPr>'
  // The ids count from `link0`, as in the body above. Both must number the links alike, or a link
  // loses its target.
  const targets = links.map(
    ({ href }, id) =>
      `<Relationship Id="link${id}" Type="${RELATIONS}/hyperlink" Target="${escapeXml(href)}" TargetMode="External"/>`,
  )
  return zipSync({
    '[Content_Types].xml': strToU8(
      `<Types xmlns="${SCHEMAS}/package/2006/content-types">` +
        '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>' +
        '<Override PartName="/word/document.xml" ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml"/>' +
        '</Types>',
    ),
    '_rels/.rels': relations(
      `<Relationship Id="main" Type="${RELATIONS}/officeDocument" Target="word/document.xml"/>`,
    ),
    'word/_rels/document.xml.rels': relations(targets.join('')),
    'word/document.xml': strToU8(
      `<w:document xmlns:w="${SCHEMAS}/wordprocessingml/2006/main" xmlns:r="${RELATIONS}">` +
        `<w:body>${body.map(paragraph).join('')}${page}</w:body></w:document>`,
    ),
  })
}
