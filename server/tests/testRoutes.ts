import type { FastifyInstance } from 'fastify'

export interface Route {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  pattern: string
}

/** Lists all registered routes by parsing the route tree that the framework prints. */
export function listRoutes(app: FastifyInstance): Route[] {
  const above: string[] = []
  const tree = app.printRoutes({ commonPrefix: false })
  return tree.split('\n').flatMap((line) => {
    const [, indent = '', part = '', methods = ''] = /^([│ ]*)[├└]── (\S+)(?: \((.*)\))?$/.exec(line) ?? []
    above.length = indent.length / 4
    above.push(part.replace(/\|:\w+/g, ''))
    const pattern = above.join('')
    const known = methods.split(', ').filter((method) => method && method !== 'HEAD') as Route['method'][]
    return pattern.startsWith('/api/') ? known.map((method) => ({ method, pattern })) : []
  })
}
