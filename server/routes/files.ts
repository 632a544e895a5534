import type { RouteFamily } from '../services'

export const fileRoutes: RouteFamily = (app) => {
  app.get('/health-file', () => ({ status: 'ok' }))
}
