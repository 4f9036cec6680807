import { DomainParser } from './domain';
import { pyson } from './pyson';

/** The parsers of the two condition languages, by the name that editors and records ask for. */
export const expression_parsers = { pyson, domain: DomainParser };
