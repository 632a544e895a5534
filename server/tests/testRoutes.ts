/*
 * Turns the framework's printed route tree into a flat list of methods and full API paths.
 */
import type { FastifyInstance } from 'fastify'

export interface Route {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  pattern: string
}

/** Lists all registered routes by parsing the route tree that the framework prints. */
export function listRoutes(app: FastifyInstance): Route[] {
  const parentParts: string[] = []
  const tree = app.printRoutes({ commonPrefix: false })
  return tree.split('\n').flatMap((line) => {
    const [, indent = '', part = '', methods = ''] = /^([│ ]*)[├└]── (\S+)(?: \((.*)\))?$/.exec(line) ?? []
    // Each level is indented by four characters, so an indent of 8 keeps two ancestors and drops
    // parts left from deeper or sibling lines.
    parentParts.length = indent.length / 4
    parentParts.push(part.replace(/\|:\w+/g, ''))
    const pattern = parentParts.join('')
    const validMethods = methods.split(', ').filter((method) => method && method !== 'HEAD') as Route['method'][]
    return pattern.startsWith('/api/') ? validMethods.map((method) => ({ method, pattern })) : []
  })
}
