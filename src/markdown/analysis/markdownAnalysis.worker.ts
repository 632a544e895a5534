/*
 * Answers requests in a worker by analyzing their `markdown` text.
 */
import { handleRequests } from '@/editor/analysis/analysisClient'
import { analyzeMarkdown } from './analyzeMarkdown'

handleRequests(({ markdown }: { markdown: string }) => analyzeMarkdown(markdown))
