/** The languages of dialogs that the shell shows by itself, outside the page. */
export interface DialogTexts<Texts> {
  en: Texts
  zh: Texts
  ja: Texts
}

export function inDialogLanguage<Texts>(locale: string, texts: DialogTexts<Texts>): Texts {
  const language = locale.toLowerCase()
  if (language.startsWith('zh')) return texts.zh
  return language.startsWith('ja') ? texts.ja : texts.en
}
