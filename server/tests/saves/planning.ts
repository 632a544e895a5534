/*
 * Sets up competing changes to habits, check-ins, day plans and time blocks. The set-ups save a
 * starting state through the API, then return two forms that grew from it, a way to read the state
 * back and the result that keeps both changes. Besides separate fields, the cases cover words
 * within a title, items within a list and times that depend on each other.
 */
import type { Habit } from '@/api/routes/habits'
import type { DayPlan, TimeBlock } from '@/api/routes/taskPlans'
import type { Task } from '@/api/routes/tasks'
import type { Saves } from './save'

export const planningSaves: Saves = {
  'PUT /habits/:id': {
    clientFunction: 'createMembers',
    async setUp({ ann }) {
      // Both forms change the title: mine inserts "good" and theirs appends "aloud", so taking
      // either title whole would lose a word.
      const base = { title: 'Read a book', color: '#ff0000' }
      const { body: habit } = await ann.ask<Habit>('/habits', { method: 'POST', body: base })
      return {
        path: `/habits/${habit.id}`,
        base,
        mine: { ...base, title: 'Read a good book' },
        theirs: { title: 'Read a book aloud', color: '#0000ff' },
        read: async () => (await ann.ask<Habit[]>('/habits')).body.find(({ id }) => id === habit.id),
        merged: { title: 'Read a good book aloud', color: '#0000ff' },
      }
    },
  },
  'PATCH /habits/:id/archive': 'whether it is archived',
  'POST /habits/:id/checkins': {
    clientFunction: 'useHabits',
    async setUp({ ann }) {
      const { body: habit } = await ann.ask<Habit>('/habits', { method: 'POST', body: { title: 'Read' } })
      const path = `/habits/${habit.id}/checkins`
      const checkin = { checkinDate: '2026-12-23', status: 'partial', note: 'two chapters' }
      // This first check-in has to exist before the forms are saved, so that both of them change
      // the same day's entry instead of creating it.
      await ann.ask(path, { method: 'POST', body: checkin })
      return {
        path,
        base: checkin,
        mine: { ...checkin, note: 'two chapters aloud' },
        theirs: { ...checkin, status: 'success' },
        // The habit is new and has check-ins for one date only, so the first entry is the one that
        // both forms changed.
        read: async () => (await ann.ask<object[]>(path)).body[0],
        merged: { status: 'success', note: 'two chapters aloud' },
      }
    },
  },
  'PUT /user-preferences/task-day-plans': {
    clientFunction: 'saveDayPlan',
    async setUp({ ann }) {
      const path = '/user-preferences/task-day-plans'
      const add = async (title: string) => (await ann.ask<Task>('/tasks', { method: 'POST', body: { title } })).body.id
      // The names tell what happens to the tasks: theirs drops removed and puts its own task
      // first, while mine appends one and focuses on it. From [a, b], mine makes [a, b, c] and
      // theirs [d, a], which merge to [d, a, c]. The b that mine still sends must not bring the
      // removed task back.
      const [kept, removed, mine, theirs] = [await add('a'), await add('b'), await add('c'), await add('d')] as const
      const date = '2026-12-23'
      const base = { date, taskIds: [kept, removed], focusTaskIds: [] }
      await ann.ask(path, { method: 'PUT', body: base })
      return {
        path,
        base,
        mine: { ...base, taskIds: [kept, removed, mine], focusTaskIds: [mine] },
        theirs: { ...base, taskIds: [theirs, kept] },
        read: async () => (await ann.ask<DayPlan>(`${path}?date=${date}`)).body,
        merged: { taskIds: [theirs, kept, mine], focusTaskIds: [mine] },
      }
    },
  },
  'PUT /user-preferences/task-time-blocks/:id': {
    clientFunction: 'updateTimeBlock',
    async setUp({ ann }) {
      const { body: task } = await ann.ask<Task>('/tasks', { method: 'POST', body: { title: 'Write' } })
      const at = (time: string) => `2026-12-23T${time}:00.000Z`
      const base = { startAt: at('09:00'), endAt: at('10:00') }
      const path = '/user-preferences/task-time-blocks'
      const { body: block } = await ann.ask<TimeBlock>(path, { method: 'POST', body: { taskId: task.id, ...base } })
      // Mine moves the block five hours later, and theirs makes it an hour longer. The merged end
      // of 16:00 is in neither form: it is the 15:00 from mine plus the extra hour from theirs.
      // Merging startAt and endAt as separate fields would give 14:00 to 15:00 or an end before
      // the start.
      return {
        path: `${path}/${block.id}`,
        base,
        mine: { startAt: at('14:00'), endAt: at('15:00') },
        theirs: { startAt: at('09:00'), endAt: at('11:00') },
        // The range covers the old and the merged times, so the block is found wherever the saves
        // put it.
        read: async () =>
          (await ann.ask<{ blocks: TimeBlock[] }>(`${path}?from=${at('00:00')}&to=${at('23:00')}`)).body.blocks.find(
            ({ id }) => id === block.id,
          ),
        merged: { startAt: at('14:00'), endAt: at('16:00') },
      }
    },
  },
  'PUT /user-preferences/task-time-blocks/tasks/:id/estimate': 'a number of minutes',
}
