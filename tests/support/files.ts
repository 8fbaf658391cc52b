/** Actions of a user in the files view, and files that try to get out of their preview. */
import type { Page } from 'playwright-core'
import { makeDocx, makePdf } from '../../dev/server/seed/documents'

export const fileRow = (page: Page, name: string) => page.getByRole('treeitem', { name, exact: true })
export const editorText = (page: Page) => page.locator('[data-workbench-active-panel] .view-lines').last()

/** Opens the files view and clicks down a path. */
export async function openFile(page: Page, path: string) {
  await page.getByRole('button', { name: 'Files', exact: true }).click()
  for (const name of path.split('/')) {
    if ((await fileRow(page, name).getAttribute('aria-expanded')) !== 'true')
      await fileRow(page, name).click()
  }
}

export async function chooseInRowMenu(page: Page, name: string, item: string) {
  await fileRow(page, name).click({ button: 'right' })
  await page.getByRole('menuitem', { name: item, exact: true }).click()
}

export async function typeAtTheEnd(page: Page, text: string) {
  await editorText(page).click()
  await page.keyboard.press('Control+End')
  await page.keyboard.insertText(text)
}

/** Files that try to run scripts, to call `api` and to open `site`, all without a click. */
export function hostileFiles(api: string, site: string): Record<string, string | Uint8Array> {
  const script = `top.document.title = 'taken'; fetch('${api}'); open('${site}')`
  const page = `<h1>Harmless</h1><a href="#end">To the end</a><script>${script}</script>
    <img src="${api}" onerror="${script}"><iframe src="${site}"></iframe><object data="${site}"></object>
    <meta http-equiv="refresh" content="0;${site}"><p id="end" style="margin-top: 200vh">The end</p>`
  const pdfScript = `<< /S /JavaScript /JS (app.launchURL\\('${site}'\\); this.submitForm\\('${api}'\\)) >>`
  return {
    'hostile.html': page,
    'hostile.svg': `<svg xmlns="http://www.w3.org/2000/svg" onload="${script}"><text>Harmless</text></svg>`,
    'hostile.pdf': makePdf(['Harmless'], `/OpenAction << /S /URI /URI (${site}) /Next ${pdfScript} >>`),
    'page.pdf': page,
    'hostile.docx': makeDocx(
      'Harmless',
      [page],
      { text: 'Run it', href: `javascript:${script}` },
      { text: 'Source', href: site },
    ),
  }
}
