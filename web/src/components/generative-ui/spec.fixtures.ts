/** Lines of a widget's text. */
export const line = (op: string, path: string, value?: unknown) => JSON.stringify({ op, path, value })
export const add = (path: string, value: unknown) => line('add', path, value)
export const element = (key: string, type: string, props = {}, more = {}) =>
  add(`/elements/${key}`, { type, props, ...more })

/** A text whose root is a stack of the elements with these keys. */
export const stackOf = (children: string[], ...lines: string[]) =>
  [add('/root', 'root'), element('root', 'Stack', {}, { children }), ...lines, ''].join('\n')
