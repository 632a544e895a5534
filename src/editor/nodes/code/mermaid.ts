export { type MermaidRenderResult, renderMermaidSvg, resetMermaidInit } from '@/content/diagrams'
