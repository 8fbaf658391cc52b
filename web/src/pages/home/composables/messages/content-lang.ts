const CJK_RE = /[\u3040-\u30ff\u3400-\u4dbf\u4e00-\u9fff\uf900-\ufaff\uff66-\uff9f]/

/** The language of a text by its script, which selects the fonts. */
export const contentLang = (text: string) => (CJK_RE.test(text) ? 'zh' : 'en')
