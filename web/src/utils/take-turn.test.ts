/*
 * Follows which jobs a pacer runs in each turn.
 */
import { expect, it } from 'vitest'
import { createPacer, takeTurn } from './take-turn'

it('runs jobs at once up to the allowance, and later those that are still wanted', async () => {
  const pace = createPacer(10)
  const done: number[] = []
  // Two jobs of cost 5 fill the allowance of 10; without job 3, the next turn takes 4 and 5.
  const cancels = [1, 2, 3, 4, 5, 6].map((job) => pace(5, () => done.push(job)))
  cancels[2]!()
  expect(done).toEqual([1, 2])
  await takeTurn()
  expect(done).toEqual([1, 2, 4, 5])
  await takeTurn()
  expect(done).toEqual([1, 2, 4, 5, 6])
})
