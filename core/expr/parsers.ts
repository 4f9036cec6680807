import { DomainParser } from './domain';
import { pyson } from './pyson';

/** The two languages of conditions, by the name under which editors and records ask for them. */
export const expression_parsers = { pyson, domain: DomainParser };
