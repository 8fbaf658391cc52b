import { afterEach, expect, it, vi } from 'vitest'
import { parentPath } from '@/utils/workspace-files'
import { createTreeModel } from './tree-model'
import { useTreeDisclosure } from './tree-row'

afterEach(() => vi.useRealTimers())

/** A path that ends in a slash is a folder. */
async function treeOf(...paths: string[]) {
  const world = { paths, isDown: false, listed: [] as string[], delay: Promise.resolve() }
  const place = { openFolders: new Set<string>() }
  const modelOf = () =>
    createTreeModel({
      rootPath: '/data',
      place,
      async listDirectory(folder) {
        world.listed.push(folder)
        if (world.isDown) return undefined
        const { delay, paths: present } = world
        await delay
        return present
          .map((path) => ({ path: `/data/${path.replace(/\/$/, '')}`, isDir: path.endsWith('/') }))
          .filter(({ path }) => parentPath(path) === folder)
          .map((entry) => ({ ...entry, name: entry.path.slice(folder.length + 1) }))
      },
    })
  const model = modelOf()
  await model.refresh()
  const drawing = () => model.rows.value.map(({ depth, entry }) => '.'.repeat(depth) + entry.name).join(' ')
  return { ...model, modelOf, world, drawing, reveal: (path: string) => model.openDownTo(path, () => true) }
}

it('opens the way to a path, and no folder that only begins like it', async () => {
  const tree = await treeOf('note', 'ab/', 'ab/x', 'a/', 'a/b/', 'a/b/note')
  await tree.reveal('/data')
  expect(tree.world.listed).toEqual(['/data'])
  await tree.reveal('/data/ab')
  expect(tree.drawing()).toBe('a ab .x note')
  await tree.reveal('/data/a/b/note')
  expect(tree.drawing()).toBe('a .b ..note ab .x note')
})

it('lists only open folders again, keeps what was open inside a closed one, and redraws nothing unchanged', async () => {
  const tree = await treeOf('a/', 'a/b/', 'a/b/note', 'c/')
  await tree.reveal('/data/a/b')
  const rows = tree.rows.value
  await tree.refresh()
  expect(tree.rows.value).toBe(rows)

  tree.world.listed.length = 0
  tree.toggle('/data/a')
  await tree.refresh()
  tree.toggle('/data/a')
  expect([tree.world.listed, tree.drawing()]).toEqual([['/data'], 'a .b ..note c'])
})

it('opens the folders again that were open when it was last drawn, however deep', async () => {
  const { modelOf, reveal, noteOpenFolders } = await treeOf('a/', 'a/b/', 'a/b/note', 'c/', 'c/note')
  await reveal('/data/a/b')
  noteOpenFolders()
  const next = modelOf()
  await next.refresh()
  expect(next.rows.value.map(({ path }) => path)).toEqual([
    '/data/a',
    '/data/a/b',
    '/data/a/b/note',
    '/data/c',
  ])
})

it('stays as it was through a failure, and forgets a folder that has gone', async () => {
  const tree = await treeOf('a/', 'a/note')
  await tree.reveal('/data/a')
  tree.world.isDown = true
  await tree.refresh()
  expect(tree.drawing()).toBe('a .note')

  Object.assign(tree.world, { paths: [], listed: [], isDown: false })
  await tree.refresh()
  expect([tree.world.listed, tree.openedFolder('/data/a')]).toEqual([['/data'], undefined])
})

it('asks for no folder that got another name while it was listed', async () => {
  const tree = await treeOf('a/', 'a/note')
  await tree.reveal('/data/a')
  tree.world.listed.length = 0
  const outdated = tree.refresh()
  Object.assign(tree.world, { paths: ['b/', 'b/note'], delay: new Promise((resolve) => setTimeout(resolve)) })
  await Promise.all([outdated, tree.refresh()])
  expect([tree.world.listed, tree.drawing()]).toEqual([['/data', '/data'], 'b'])
})

it('shows at once what the server has renamed or deleted, and no listing from before brings it back', async () => {
  const tree = await treeOf('a/', 'a/b/', 'a/b/note', 'a/old', 'a/z')
  await tree.reveal('/data/a/b')
  tree.world.delay = new Promise((resolve) => setTimeout(resolve))
  const outdated = tree.openedFolder('/data/a')!.reload()
  tree.world.paths = ['a/', 'a/c/', 'a/c/note', 'a/new']
  tree.followRename('/data/a/b', '/data/a/c')
  tree.followRename('/data/a/z', '/data/a/new')
  tree.followDelete('/data/a/old')
  expect(tree.drawing()).toBe('a .c .new')
  await outdated
  await vi.waitFor(() => expect(tree.drawing()).toBe('a .c ..note .new'))
  await tree.refresh()
  expect(tree.drawing()).toBe('a .c ..note .new')
})

it('shows a spinner only from 200 ms on, and none while an open folder is listed again', async () => {
  vi.useFakeTimers()
  const { expand, reload, spinnerVisible } = useTreeDisclosure(
    () => new Promise((resolve) => setTimeout(resolve, 500, true)),
  )
  void expand()
  const seen = []
  for (const ms of [199, 1, 300]) {
    await vi.advanceTimersByTimeAsync(ms)
    seen.push(spinnerVisible.value)
  }
  expect(seen).toEqual([false, true, false])
  void reload()
  await vi.advanceTimersByTimeAsync(300)
  expect(spinnerVisible.value).toBe(false)
})
