/** Shared helpers, exported one by one and together as `common`, which hosts read. */
import { environment } from '../environment';
import { browseObject, evalExpr, evalRecordExpr, parse_domain } from '../templates';
import { formatDate, formats, validateDate, validateInput } from './dates';
import { castValue, domain_to_object, flatten, mergeDomain } from './domains';
import { readFile } from './files';
import { getDefaultLang } from './language';
import { formatCompactNumber, validateNumber } from './numbers';
import { createUrl, extractFilters } from './urls';

export * from './dates';
export * from './domains';
export * from './files';
export * from './html';
export * from './language';
export * from './numbers';
export * from './urls';

/**
 * Hosts reach helpers by these keys, so renaming one breaks them even where the imports still
 * compile. A new export of a helper module gets out through the `export *` lines but is absent
 * here until it is listed. `evalExpr`, `browseObject`, `parse_domain` and `environment` leave this
 * module only through this object.
 */
export const common = {
  validateNumber,
  validateInput,
  validateDate,
  createUrl,
  evalExpr,
  evalRecordExpr,
  browseObject,
  formatDate,
  flatten,
  environment,
  readFile,
  formats,
  parse_domain,
  domain_to_object,
  castValue,
  mergeDomain,
  extractFilters,
  getDefaultLang,
  formatCompactNumber,
};
