import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { ServerResponse } from 'node:http'
import { extname, join, normalize, sep } from 'node:path'
import type { Headers } from './reply'

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
}

const NOT_BUILT = `<!doctype html><meta charset="utf-8"><title>Tavro</title>
<p style="font:16px system-ui;margin:4rem">The page is not built yet: run <code>npx vite build</code>, then reload.</p>`

/** The built page for an ordinary browser. Any path that is no file is an address inside the page. */
export async function servePage(
  folder: string,
  pathname: string,
  response: ServerResponse,
  headers: Headers,
) {
  const path = normalize(join(folder, safeDecode(pathname)))
  const inside = path.startsWith(normalize(folder) + sep)
  const file = inside && extname(path) ? await fileSize(path) : undefined
  if (file !== undefined) return send(response, path, file, headers, pathname.startsWith('/assets/'))

  // A missing script must not be answered with the page: the browser would report a syntax error.
  if (pathname.startsWith('/assets/')) {
    response.writeHead(404, headers).end()
    return
  }
  const index = join(folder, 'index.html')
  const size = await fileSize(index)
  if (size !== undefined) return send(response, index, size, headers, false)
  response.writeHead(503, { ...headers, 'Content-Type': 'text/html; charset=utf-8' }).end(NOT_BUILT)
}

function send(response: ServerResponse, path: string, size: number, headers: Headers, hashed: boolean) {
  response.writeHead(200, {
    ...headers,
    'Content-Type': TYPES[extname(path)] ?? 'application/octet-stream',
    'Content-Length': size,
    'Cache-Control': hashed ? 'public, max-age=31536000, immutable' : 'no-cache',
  })
  // A build may replace the file meanwhile; an error without a listener would end the server.
  createReadStream(path)
    .on('error', () => response.destroy())
    .pipe(response)
}

async function fileSize(path: string) {
  const found = await stat(path).catch(() => undefined)
  return found?.isFile() ? found.size : undefined
}

function safeDecode(pathname: string) {
  try {
    return decodeURIComponent(pathname).replaceAll('\0', '')
  } catch {
    return '/'
  }
}
