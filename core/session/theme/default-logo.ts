/** 187 by 47 pixels, in the built-in primary colour on a transparent ground. */
export const default_logo = [
  'data:image/png;base64,',
  'iVBORw0KGgoAAAANSUhEUgAAALsAAAAvCAMAAACMuUsNAAAAMFBMVEUZX8cZX8cZX8cZX8cZX8cZX8cZX8cZX8cZX8cZX8cZ',
  'X8cZX8cZX8cZX8cZX8cZX8fLoglOAAAAEHRSTlMAESIzRFVmd4iZqrvM3e7/dpUBFQAAAj5JREFUeNrtmNmurCAQRUGZh+L/',
  '//ZGaGbo42190IT9ZIqmWMGabISWlpaWlr6LGRdl+cTyUHFXig8tT5WtSO3Q8lS5WkPLYn8Fuz62iaexk2QFa+T2UnYv9WL2',
  'Cfw72B0budwJIWR7JvsBvEv/KN9TZ0hx2XA8mjJIMDdw9OEcMyL85liwivp5QwPosldTqa2zWrIm4qIzwqU21oFRYv+7r55k',
  'ty37Dp8ZomUPC8dLwp9JyUaMTadzzI5GzkyBoht6UYGK0+zC5Yz0xylwY3YL0RVNpGaUP3TkzHwZULAopkaBz7BbrU3wDVs+',
  'Ls9uDXsWNJw4vHSI3vDAmXFGK3EE1pnqdb7O2PI1O2c4YYoN2BneddyBKaQkl2lSZSEmBs4YLgdeuI1d4JJd9fU9B9YedmyR',
  'WKeTwjaZlvWsc3g7vou9ihnAM/ZjAWciHgN+8zYSekJ6bpwhzHXOmM+vp99Np3J1Y5CTR6ebHLHbfCPeP4tGmu46rrPeGfvS',
  'DPuvpJM1kuSc03Wb6up7agesYmelf4ibamf0WyP/ub6j3FibAWbOTit2Mr/35MwHBUhGCIGO/ee+iprS8P/sId5DrdrqeBcV',
  'Xiio7j52cvneUa6WRVZXzrb8auht7J9cDb5+ZRdNfVdofO/+QHsLe6n9Cjua9lVRp6MUapSr19glusQ+nWdEXyIN3MoOAl1j',
  'n8+RyZmMy/g+drCGY3SVfT6/5zONdX74v8i+/lta/0cOv5t6y1PVfzf1lqWlpaWlV+kf/WOEdapj7bAAAAAASUVORK5CYII=',
].join('');
