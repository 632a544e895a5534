import type { RouteFamily } from '../services'

export const preferenceRoutes: RouteFamily = (app) => {
  app.get('/health-preference', () => ({ status: 'ok' }))
}
