/**
 * The worksheet functions by category, one a line: the signature as people read it, then what the function gives.
 * Arguments in brackets may be left out; "…" says that the last one, or the last pair, may be given again.
 */
export const FUNCTION_LINES = {
  maths: `
ABS(number) The number without its sign
ACOS(number) The angle whose cosine is the number
ACOSH(number) The inverse hyperbolic cosine
ACOT(number) The angle whose cotangent is the number
ACOTH(number) The inverse hyperbolic cotangent
AGGREGATE(function_num, options, ref1, [ref2], …) A summary of a list that can leave out hidden rows and errors
ARABIC(text) The number that a Roman numeral stands for
ASIN(number) The angle whose sine is the number
ASINH(number) The inverse hyperbolic sine
ATAN(number) The angle whose tangent is the number
ATAN2(x_num, y_num) The angle from the x axis to a point
ATANH(number) The inverse hyperbolic tangent
BASE(number, radix, [min_length]) The number written in another base
CEILING(number, significance) The number rounded up to a multiple
CEILING.MATH(number, [significance], [mode]) The number rounded up to a multiple or whole number
CEILING.PRECISE(number, [significance]) The number rounded up to a multiple, whatever its sign
COMBIN(number, number_chosen) In how many ways items can be chosen
COMBINA(number, number_chosen) In how many ways items can be chosen when each may be taken again
COS(number) The cosine of an angle
COSH(number) The hyperbolic cosine
COT(number) The cotangent of an angle
COTH(number) The hyperbolic cotangent
CSC(number) The cosecant of an angle
CSCH(number) The hyperbolic cosecant
DECIMAL(text, radix) The number that a text in another base stands for
DEGREES(angle) An angle in degrees
ECMA.CEILING(number, significance) The number rounded up to a multiple, whatever its sign
EVEN(number) The number rounded away from zero to an even one
EXP(number) e raised to a power
FACT(number) The product of all whole numbers up to this one
FACTDOUBLE(number) The product of every second whole number up to this one
FLOOR(number, significance) The number rounded down to a multiple
FLOOR.MATH(number, [significance], [mode]) The number rounded down to a multiple or whole number
FLOOR.PRECISE(number, [significance]) The number rounded down to a multiple, whatever its sign
GCD(number1, [number2], …) The greatest common divisor
INT(number) The number rounded down to a whole one
ISO.CEILING(number, [significance]) The number rounded up to a multiple, whatever its sign
LCM(number1, [number2], …) The least common multiple
LN(number) The natural logarithm
LOG(number, [base]) The logarithm to a base, 10 unless given
LOG10(number) The logarithm to base 10
MDETERM(array) The determinant of a matrix
MINVERSE(array) The inverse of a matrix
MMULT(array1, array2) The product of two matrices
MOD(number, divisor) What remains after a division
MROUND(number, multiple) The number rounded to a multiple
MULTINOMIAL(number1, [number2], …) In how many ways items can be parted into groups
MUNIT(dimension) The unit matrix of a size
ODD(number) The number rounded away from zero to an odd one
PI() The number pi
POWER(number, power) The number raised to a power
PRODUCT(number1, [number2], …) The product of all numbers
QUOTIENT(numerator, denominator) The whole part of a division
RADIANS(angle) An angle in radians
RAND() A random number from 0 to 1
RANDARRAY([rows], [columns], [min], [max], [integer]) Random numbers in rows and columns
RANDBETWEEN(bottom, top) A random whole number between two others
ROMAN(number, [form]) The number as a Roman numeral
ROUND(number, num_digits) The number rounded to so many digits
ROUNDDOWN(number, num_digits) The number rounded towards zero
ROUNDUP(number, num_digits) The number rounded away from zero
SEC(number) The secant of an angle
SECH(number) The hyperbolic secant
SEQUENCE(rows, [columns], [start], [step]) Numbers in even steps
SERIESSUM(x, n, m, coefficients) The sum of a power series
SIGN(number) 1, 0 or -1 by the sign of the number
SIN(number) The sine of an angle
SINH(number) The hyperbolic sine
SQRT(number) The square root
SQRTPI(number) The square root of pi times the number
SUBTOTAL(function_num, ref1, [ref2], …) A summary of a list without its other subtotals
SUM(number1, [number2], …) The sum of all numbers
SUMIF(range, criteria, [sum_range]) The sum of the cells that meet a condition
SUMIFS(sum_range, criteria_range1, criteria1, [criteria_range2, criteria2], …) The sum of the cells that meet all conditions
SUMPRODUCT(array1, [array2], …) The sum of the products of numbers at the same place
SUMSQ(number1, [number2], …) The sum of the squares
SUMX2MY2(array_x, array_y) The sum of the differences of squares
SUMX2PY2(array_x, array_y) The sum of the sums of squares
SUMXMY2(array_x, array_y) The sum of the squared differences
TAN(number) The tangent of an angle
TANH(number) The hyperbolic tangent
TRUNC(number, [num_digits]) The number without its further digits`,
  logical: `
AND(logical1, [logical2], …) Whether all conditions hold
BYCOL(array, function) What a function gives for each column
BYROW(array, function) What a function gives for each row
FALSE() The value FALSE
IF(logical_test, value_if_true, [value_if_false]) One of two values, by a condition
IFERROR(value, value_if_error) The value, or another one where it is an error
IFNA(value, value_if_na) The value, or another one where it is #N/A
IFS(logical_test1, value_if_true1, [logical_test2, value_if_true2], …) The value of the first condition that holds
LAMBDA([parameter], …, calculation) A function of one's own
LET(name1, name_value1, [name2, name_value2], …, calculation) A result with named steps
MAKEARRAY(rows, columns, function) An array that a function fills
MAP(array1, [array2], …, function) What a function gives for each value
NOT(logical) The opposite of a condition
OR(logical1, [logical2], …) Whether any condition holds
REDUCE(initial_value, array, function) One value made of all values, step by step
SCAN(initial_value, array, function) All steps on the way to one value
SWITCH(expression, value1, result1, [value2, result2], …) The result of the first value that equals the expression
TRUE() The value TRUE
XOR(logical1, [logical2], …) Whether an odd number of conditions holds`,
  lookup: `
ADDRESS(row_num, column_num, [abs_num], [a1], [sheet_text]) The address of a cell as text
AREAS(reference) The number of areas in a reference
CHOOSE(index_num, value1, [value2], …) One of several values by its place
CHOOSECOLS(array, col_num1, [col_num2], …) Some columns of an array
CHOOSEROWS(array, row_num1, [row_num2], …) Some rows of an array
COLUMN([reference]) The column number of a cell
COLUMNS(array) The number of columns
DROP(array, rows, [columns]) An array without its first or last rows and columns
EXPAND(array, rows, [columns], [pad_with]) An array made larger
FILTER(array, include, [if_empty]) The rows or columns that meet a condition
FORMULATEXT(reference) The formula of a cell as text
GETPIVOTDATA(data_field, pivot_table, [field1, item1], …) A value from a pivot table
HLOOKUP(lookup_value, table_array, row_index_num, [range_lookup]) Finds a value in the first row and gives one below it
HSTACK(array1, [array2], …) Arrays side by side
HYPERLINK(link_location, [friendly_name]) A link
INDEX(array, row_num, [column_num], [area_num]) The value at a place in a table
INDIRECT(ref_text, [a1]) The cells that a text names
LOOKUP(lookup_value, lookup_vector, [result_vector]) Finds a value in a sorted row or column
MATCH(lookup_value, lookup_array, [match_type]) The place of a value in a row or column
OFFSET(reference, rows, cols, [height], [width]) The cells at a distance from others
ROW([reference]) The row number of a cell
ROWS(array) The number of rows
SORT(array, [sort_index], [sort_order], [by_col]) An array in order
SORTBY(array, by_array1, [sort_order1], …) An array in the order of other values
TAKE(array, rows, [columns]) The first or last rows and columns
TOCOL(array, [ignore], [scan_by_column]) All values in one column
TOROW(array, [ignore], [scan_by_column]) All values in one row
TRANSPOSE(array) Rows as columns
UNIQUE(array, [by_col], [exactly_once]) Each row or column once
VLOOKUP(lookup_value, table_array, col_index_num, [range_lookup]) Finds a value in the first column and gives one beside it
VSTACK(array1, [array2], …) Arrays one below the other
WRAPCOLS(vector, wrap_count, [pad_with]) A list in columns of equal length
WRAPROWS(vector, wrap_count, [pad_with]) A list in rows of equal length
XLOOKUP(lookup_value, lookup_array, return_array, [if_not_found], [match_mode], [search_mode]) Finds a value and gives the one at the same place in another range
XMATCH(lookup_value, lookup_array, [match_mode], [search_mode]) The place of a value in a row or column`,
  text: `
ARRAYTOTEXT(array, [format]) All values as one text
ASC(text) Full-width letters as half-width ones
BAHTTEXT(number) The number in Thai words, as Baht
CHAR(number) The character of a code
CLEAN(text) The text without characters that can't be printed
CODE(text) The code of the first character
CONCAT(text1, [text2], …) Texts and ranges joined
CONCATENATE(text1, [text2], …) Texts joined
DBCS(text) Half-width letters as full-width ones
DOLLAR(number, [decimals]) The number as an amount of money
ENCODEURL(text) The text as part of a web address
EXACT(text1, text2) Whether two texts are the same, letter for letter
FIND(find_text, within_text, [start_num]) The place of a text in another, with regard to case
FINDB(find_text, within_text, [start_num]) The place of a text in another, with regard to case
FIXED(number, [decimals], [no_commas]) The number as text with so many decimals
LEFT(text, [num_chars]) The first characters
LEFTB(text, [num_bytes]) The first characters, counted in bytes
LEN(text) The number of characters
LENB(text) The number of bytes
LOWER(text) The text in small letters
MID(text, start_num, num_chars) Characters from the middle
MIDB(text, start_num, num_bytes) Characters from the middle, counted in bytes
NUMBERVALUE(text, [decimal_separator], [group_separator]) The number that a text shows, whatever the region
PHONETIC(reference) The reading of a text
PROPER(text) The text with a capital for each word
REPLACE(old_text, start_num, num_chars, new_text) The text with some characters replaced by their place
REPLACEB(old_text, start_num, num_bytes, new_text) The text with some bytes replaced by their place
REPT(text, number_times) The text repeated
RIGHT(text, [num_chars]) The last characters
RIGHTB(text, [num_bytes]) The last characters, counted in bytes
SEARCH(find_text, within_text, [start_num]) The place of a text in another, whatever the case; wildcards are allowed
SEARCHB(find_text, within_text, [start_num]) The place of a text in another, whatever the case
SUBSTITUTE(text, old_text, new_text, [instance_num]) The text with another text replaced
T(value) The value if it is text
TEXT(value, format_text) The value as text in a number format
TEXTAFTER(text, delimiter, [instance_num], [match_mode], [match_end], [if_not_found]) What stands behind a delimiter
TEXTBEFORE(text, delimiter, [instance_num], [match_mode], [match_end], [if_not_found]) What stands before a delimiter
TEXTJOIN(delimiter, ignore_empty, text1, [text2], …) Texts joined with something between them
TEXTSPLIT(text, col_delimiter, [row_delimiter], [ignore_empty], [match_mode], [pad_with]) The text parted into columns and rows
TRIM(text) The text without needless spaces
UNICHAR(number) The character of a Unicode number
UNICODE(text) The Unicode number of the first character
UPPER(text) The text in capitals
VALUE(text) The number that a text shows
VALUETOTEXT(value, [format]) Any value as text`,
  dateTime: `
DATE(year, month, day) A date from its parts
DATEDIF(start_date, end_date, unit) Whole days, months or years between two dates
DATEVALUE(date_text) The date that a text shows
DAY(serial_number) The day of a date
DAYS(end_date, start_date) The days between two dates
DAYS360(start_date, end_date, [method]) The days between two dates in a year of 360 days
EDATE(start_date, months) The same day some months earlier or later
EOMONTH(start_date, months) The last day of a month
HOUR(serial_number) The hour of a time
ISOWEEKNUM(date) The number of the week by the international rule
MINUTE(serial_number) The minute of a time
MONTH(serial_number) The month of a date
NETWORKDAYS(start_date, end_date, [holidays]) The working days between two dates
NETWORKDAYS.INTL(start_date, end_date, [weekend], [holidays]) The working days between two dates, with weekends of one's own
NOW() The present date and time
SECOND(serial_number) The second of a time
TIME(hour, minute, second) A time from its parts
TIMEVALUE(time_text) The time that a text shows
TODAY() The present date
WEEKDAY(serial_number, [return_type]) The day of the week as a number
WEEKNUM(serial_number, [return_type]) The number of the week
WORKDAY(start_date, days, [holidays]) The date some working days earlier or later
WORKDAY.INTL(start_date, days, [weekend], [holidays]) The same with weekends of one's own
YEAR(serial_number) The year of a date
YEARFRAC(start_date, end_date, [basis]) The share of a year between two dates`,
  information: `
CELL(info_type, [reference]) What is known of a cell
ERROR.TYPE(error_val) The number of an error
INFO(type_text) What is known of the workbook's surroundings
ISBLANK(value) Whether a cell is empty
ISERR(value) Whether a value is an error other than #N/A
ISERROR(value) Whether a value is an error
ISEVEN(number) Whether a number is even
ISFORMULA(reference) Whether a cell has a formula
ISLOGICAL(value) Whether a value is TRUE or FALSE
ISNA(value) Whether a value is #N/A
ISNONTEXT(value) Whether a value is anything but text
ISNUMBER(value) Whether a value is a number
ISODD(number) Whether a number is odd
ISOMITTED(argument) Whether a function of one's own was called without an argument
ISREF(value) Whether a value is a reference
ISTEXT(value) Whether a value is text
N(value) The value as a number
NA() The error #N/A
SHEET([value]) The number of a sheet
SHEETS([reference]) The number of sheets
TYPE(value) The kind of a value as a number`,
  financial: `
ACCRINT(issue, first_interest, settlement, rate, par, frequency, [basis], [calc_method]) The accrued interest of a security that pays regularly
ACCRINTM(issue, settlement, rate, par, [basis]) The accrued interest of a security that pays at maturity
AMORDEGRC(cost, date_purchased, first_period, salvage, period, rate, [basis]) Depreciation by the French declining method
AMORLINC(cost, date_purchased, first_period, salvage, period, rate, [basis]) Depreciation by the French linear method
COUPDAYBS(settlement, maturity, frequency, [basis]) The days from the last coupon to the settlement
COUPDAYS(settlement, maturity, frequency, [basis]) The days of the coupon period
COUPDAYSNC(settlement, maturity, frequency, [basis]) The days from the settlement to the next coupon
COUPNCD(settlement, maturity, frequency, [basis]) The next coupon date
COUPNUM(settlement, maturity, frequency, [basis]) The number of coupons until maturity
COUPPCD(settlement, maturity, frequency, [basis]) The last coupon date
CUMIPMT(rate, nper, pv, start_period, end_period, type) The interest paid between two periods
CUMPRINC(rate, nper, pv, start_period, end_period, type) The principal paid between two periods
DB(cost, salvage, life, period, [month]) Depreciation by the fixed declining method
DDB(cost, salvage, life, period, [factor]) Depreciation by the double declining method
DISC(settlement, maturity, pr, redemption, [basis]) The discount rate of a security
DOLLARDE(fractional_dollar, fraction) A price in fractions as a decimal number
DOLLARFR(decimal_dollar, fraction) A decimal price in fractions
DURATION(settlement, maturity, coupon, yld, frequency, [basis]) How long a security binds its price on average
EFFECT(nominal_rate, npery) The effective yearly interest rate
FV(rate, nper, pmt, [pv], [type]) What savings grow to
FVSCHEDULE(principal, schedule) What a sum grows to under changing rates
INTRATE(settlement, maturity, investment, redemption, [basis]) The interest rate of a fully invested security
IPMT(rate, per, nper, pv, [fv], [type]) The interest part of a payment
IRR(values, [guess]) The internal rate of return
ISPMT(rate, per, nper, pv) The interest of a loan with equal principal payments
MDURATION(settlement, maturity, coupon, yld, frequency, [basis]) How a price answers to a change of the yield
MIRR(values, finance_rate, reinvest_rate) The internal rate of return with reinvested gains
NOMINAL(effect_rate, npery) The nominal yearly interest rate
NPER(rate, pmt, pv, [fv], [type]) The number of payments
NPV(rate, value1, [value2], …) The present value of future payments
ODDFPRICE(settlement, maturity, issue, first_coupon, rate, yld, redemption, frequency, [basis]) The price of a security with an odd first period
ODDFYIELD(settlement, maturity, issue, first_coupon, rate, pr, redemption, frequency, [basis]) The yield of a security with an odd first period
ODDLPRICE(settlement, maturity, last_interest, rate, yld, redemption, frequency, [basis]) The price of a security with an odd last period
ODDLYIELD(settlement, maturity, last_interest, rate, pr, redemption, frequency, [basis]) The yield of a security with an odd last period
PDURATION(rate, pv, fv) The periods until an investment reaches a value
PMT(rate, nper, pv, [fv], [type]) The payment for a loan
PPMT(rate, per, nper, pv, [fv], [type]) The principal part of a payment
PRICE(settlement, maturity, rate, yld, redemption, frequency, [basis]) The price of a security that pays regularly
PRICEDISC(settlement, maturity, discount, redemption, [basis]) The price of a discounted security
PRICEMAT(settlement, maturity, issue, rate, yld, [basis]) The price of a security that pays at maturity
PV(rate, nper, pmt, [fv], [type]) What future payments are worth now
RATE(nper, pmt, pv, [fv], [type], [guess]) The interest rate for a period
RECEIVED(settlement, maturity, investment, discount, [basis]) The amount received at maturity
RRI(nper, pv, fv) The interest rate that an investment's growth needs
SLN(cost, salvage, life) Depreciation in equal parts
SYD(cost, salvage, life, per) Depreciation by the sum of the years' digits
TBILLEQ(settlement, maturity, discount) The bond-equivalent yield of a treasury bill
TBILLPRICE(settlement, maturity, discount) The price of a treasury bill
TBILLYIELD(settlement, maturity, pr) The yield of a treasury bill
VDB(cost, salvage, life, start_period, end_period, [factor], [no_switch]) Depreciation between two moments by the declining method
XIRR(values, dates, [guess]) The internal rate of return of payments on given days
XNPV(rate, values, dates) The present value of payments on given days
YIELD(settlement, maturity, rate, pr, redemption, frequency, [basis]) The yield of a security that pays regularly
YIELDDISC(settlement, maturity, pr, redemption, [basis]) The yield of a discounted security
YIELDMAT(settlement, maturity, issue, rate, pr, [basis]) The yield of a security that pays at maturity`,
  statistical: `
AVEDEV(number1, [number2], …) The average distance from the mean
AVERAGE(number1, [number2], …) The mean of all numbers
AVERAGEA(value1, [value2], …) The mean of all values; texts count 0
AVERAGEIF(range, criteria, [average_range]) The mean of the cells that meet a condition
AVERAGEIFS(average_range, criteria_range1, criteria1, [criteria_range2, criteria2], …) The mean of the cells that meet all conditions
BETA.DIST(x, alpha, beta, cumulative, [A], [B]) The beta distribution
BETA.INV(probability, alpha, beta, [A], [B]) The inverse of the beta distribution
BETADIST(x, alpha, beta, [A], [B]) The cumulative beta distribution
BETAINV(probability, alpha, beta, [A], [B]) The inverse of the beta distribution
BINOM.DIST(number_s, trials, probability_s, cumulative) The binomial distribution
BINOM.DIST.RANGE(trials, probability_s, number_s, [number_s2]) The chance of a number of successes
BINOM.INV(trials, probability_s, alpha) The smallest number of successes for a share
BINOMDIST(number_s, trials, probability_s, cumulative) The binomial distribution
CHIDIST(x, deg_freedom) The right tail of the chi-squared distribution
CHIINV(probability, deg_freedom) The inverse of its right tail
CHISQ.DIST(x, deg_freedom, cumulative) The chi-squared distribution
CHISQ.DIST.RT(x, deg_freedom) The right tail of the chi-squared distribution
CHISQ.INV(probability, deg_freedom) The inverse of the chi-squared distribution
CHISQ.INV.RT(probability, deg_freedom) The inverse of its right tail
CHISQ.TEST(actual_range, expected_range) The test of independence
CHITEST(actual_range, expected_range) The test of independence
CONFIDENCE(alpha, standard_dev, size) The confidence interval of a mean
CONFIDENCE.NORM(alpha, standard_dev, size) The confidence interval of a mean
CONFIDENCE.T(alpha, standard_dev, size) The confidence interval of a mean, for small samples
CORREL(array1, array2) How strongly two lists hang together
COUNT(value1, [value2], …) How many numbers there are
COUNTA(value1, [value2], …) How many cells aren't empty
COUNTBLANK(range) How many cells are empty
COUNTIF(range, criteria) How many cells meet a condition
COUNTIFS(criteria_range1, criteria1, [criteria_range2, criteria2], …) How many cells meet all conditions
COVAR(array1, array2) The covariance
COVARIANCE.P(array1, array2) The covariance of a whole population
COVARIANCE.S(array1, array2) The covariance of a sample
CRITBINOM(trials, probability_s, alpha) The smallest number of successes for a share
DEVSQ(number1, [number2], …) The sum of the squared distances from the mean
EXPON.DIST(x, lambda, cumulative) The exponential distribution
EXPONDIST(x, lambda, cumulative) The exponential distribution
F.DIST(x, deg_freedom1, deg_freedom2, cumulative) The F distribution
F.DIST.RT(x, deg_freedom1, deg_freedom2) The right tail of the F distribution
F.INV(probability, deg_freedom1, deg_freedom2) The inverse of the F distribution
F.INV.RT(probability, deg_freedom1, deg_freedom2) The inverse of its right tail
F.TEST(array1, array2) The test whether two variances are equal
FDIST(x, deg_freedom1, deg_freedom2) The right tail of the F distribution
FINV(probability, deg_freedom1, deg_freedom2) The inverse of its right tail
FISHER(x) The Fisher transformation
FISHERINV(y) The inverse of the Fisher transformation
FORECAST(x, known_ys, known_xs) A value on the line through known ones
FORECAST.ETS(target_date, values, timeline, [seasonality], [data_completion], [aggregation]) A value that goes on with the trend and season of known ones
FORECAST.ETS.CONFINT(target_date, values, timeline, [confidence_level], [seasonality], [data_completion], [aggregation]) How far a forecast value may be off
FORECAST.ETS.SEASONALITY(values, timeline, [data_completion], [aggregation]) The length of the season in a series
FORECAST.ETS.STAT(values, timeline, statistic_type, [seasonality], [data_completion], [aggregation]) A figure that tells how a forecast came about
FORECAST.LINEAR(x, known_ys, known_xs) A value on the line through known ones
FREQUENCY(data_array, bins_array) How many values fall into each range
FTEST(array1, array2) The test whether two variances are equal
GAMMA(x) The gamma function
GAMMA.DIST(x, alpha, beta, cumulative) The gamma distribution
GAMMA.INV(probability, alpha, beta) The inverse of the gamma distribution
GAMMADIST(x, alpha, beta, cumulative) The gamma distribution
GAMMAINV(probability, alpha, beta) The inverse of the gamma distribution
GAMMALN(x) The logarithm of the gamma function
GAMMALN.PRECISE(x) The logarithm of the gamma function
GAUSS(z) The chance between the mean and so many standard deviations
GEOMEAN(number1, [number2], …) The geometric mean
GROWTH(known_ys, [known_xs], [new_xs], [const]) Values on the exponential curve through known ones
HARMEAN(number1, [number2], …) The harmonic mean
HYPGEOM.DIST(sample_s, number_sample, population_s, number_pop, cumulative) The hypergeometric distribution
HYPGEOMDIST(sample_s, number_sample, population_s, number_pop) The hypergeometric distribution
INTERCEPT(known_ys, known_xs) Where the line through points meets the y axis
KURT(number1, [number2], …) How sharply numbers stand round their mean
LARGE(array, k) The k-th largest number
LINEST(known_ys, [known_xs], [const], [stats]) The line through known points
LOGEST(known_ys, [known_xs], [const], [stats]) The exponential curve through known points
LOGINV(probability, mean, standard_dev) The inverse of the lognormal distribution
LOGNORM.DIST(x, mean, standard_dev, cumulative) The lognormal distribution
LOGNORM.INV(probability, mean, standard_dev) The inverse of the lognormal distribution
LOGNORMDIST(x, mean, standard_dev) The cumulative lognormal distribution
MAX(number1, [number2], …) The largest number
MAXA(value1, [value2], …) The largest value; texts count 0
MAXIFS(max_range, criteria_range1, criteria1, [criteria_range2, criteria2], …) The largest number that meets all conditions
MEDIAN(number1, [number2], …) The number in the middle
MIN(number1, [number2], …) The smallest number
MINA(value1, [value2], …) The smallest value; texts count 0
MINIFS(min_range, criteria_range1, criteria1, [criteria_range2, criteria2], …) The smallest number that meets all conditions
MODE(number1, [number2], …) The most frequent number
MODE.MULT(number1, [number2], …) All most frequent numbers
MODE.SNGL(number1, [number2], …) The most frequent number
NEGBINOM.DIST(number_f, number_s, probability_s, cumulative) The negative binomial distribution
NEGBINOMDIST(number_f, number_s, probability_s) The negative binomial distribution
NORM.DIST(x, mean, standard_dev, cumulative) The normal distribution
NORM.INV(probability, mean, standard_dev) The inverse of the normal distribution
NORM.S.DIST(z, cumulative) The standard normal distribution
NORM.S.INV(probability) The inverse of the standard normal distribution
NORMDIST(x, mean, standard_dev, cumulative) The normal distribution
NORMINV(probability, mean, standard_dev) The inverse of the normal distribution
NORMSDIST(z) The cumulative standard normal distribution
NORMSINV(probability) The inverse of the standard normal distribution
PEARSON(array1, array2) How strongly two lists hang together
PERCENTILE(array, k) The number below which a share lies
PERCENTILE.EXC(array, k) The number below which a share lies, without the ends
PERCENTILE.INC(array, k) The number below which a share lies
PERCENTRANK(array, x, [significance]) The share that lies below a number
PERCENTRANK.EXC(array, x, [significance]) The share that lies below a number, without the ends
PERCENTRANK.INC(array, x, [significance]) The share that lies below a number
PERMUT(number, number_chosen) In how many orders items can be chosen
PERMUTATIONA(number, number_chosen) In how many orders items can be chosen when each may be taken again
PHI(x) The density of the standard normal distribution
POISSON(x, mean, cumulative) The Poisson distribution
POISSON.DIST(x, mean, cumulative) The Poisson distribution
PROB(x_range, prob_range, lower_limit, [upper_limit]) The chance of values between two limits
QUARTILE(array, quart) The number below which so many quarters lie
QUARTILE.EXC(array, quart) The same without the ends
QUARTILE.INC(array, quart) The number below which so many quarters lie
RANK(number, ref, [order]) The place of a number in a list by its size
RANK.AVG(number, ref, [order]) The same; equal numbers share the average place
RANK.EQ(number, ref, [order]) The place of a number in a list by its size
RSQ(known_ys, known_xs) How much of the spread a line explains
SKEW(number1, [number2], …) How unevenly numbers stand round their mean
SKEW.P(number1, [number2], …) The same for a whole population
SLOPE(known_ys, known_xs) The slope of the line through points
SMALL(array, k) The k-th smallest number
STANDARDIZE(x, mean, standard_dev) The distance from the mean in standard deviations
STDEV(number1, [number2], …) The standard deviation of a sample
STDEV.P(number1, [number2], …) The standard deviation of a whole population
STDEV.S(number1, [number2], …) The standard deviation of a sample
STDEVA(value1, [value2], …) The standard deviation of a sample; texts count 0
STDEVP(number1, [number2], …) The standard deviation of a whole population
STDEVPA(value1, [value2], …) The standard deviation of a whole population; texts count 0
STEYX(known_ys, known_xs) The standard error of values on the line through points
T.DIST(x, deg_freedom, cumulative) The t distribution
T.DIST.2T(x, deg_freedom) Both tails of the t distribution
T.DIST.RT(x, deg_freedom) The right tail of the t distribution
T.INV(probability, deg_freedom) The inverse of the t distribution
T.INV.2T(probability, deg_freedom) The inverse of its two tails
T.TEST(array1, array2, tails, type) The test whether two means are equal
TDIST(x, deg_freedom, tails) The tails of the t distribution
TINV(probability, deg_freedom) The inverse of its two tails
TREND(known_ys, [known_xs], [new_xs], [const]) Values on the line through known ones
TRIMMEAN(array, percent) The mean without the outermost numbers
TTEST(array1, array2, tails, type) The test whether two means are equal
VAR(number1, [number2], …) The variance of a sample
VAR.P(number1, [number2], …) The variance of a whole population
VAR.S(number1, [number2], …) The variance of a sample
VARA(value1, [value2], …) The variance of a sample; texts count 0
VARP(number1, [number2], …) The variance of a whole population
VARPA(value1, [value2], …) The variance of a whole population; texts count 0
WEIBULL(x, alpha, beta, cumulative) The Weibull distribution
WEIBULL.DIST(x, alpha, beta, cumulative) The Weibull distribution
Z.TEST(array, x, [sigma]) The test of a mean
ZTEST(array, x, [sigma]) The test of a mean`,
  engineering: `
BESSELI(x, n) The modified Bessel function In
BESSELJ(x, n) The Bessel function Jn
BESSELK(x, n) The modified Bessel function Kn
BESSELY(x, n) The Bessel function Yn
BIN2DEC(number) A binary number as a decimal one
BIN2HEX(number, [places]) A binary number as a hexadecimal one
BIN2OCT(number, [places]) A binary number as an octal one
BITAND(number1, number2) The bits that both numbers have
BITLSHIFT(number, shift_amount) The bits moved to the left
BITOR(number1, number2) The bits that either number has
BITRSHIFT(number, shift_amount) The bits moved to the right
BITXOR(number1, number2) The bits that one of two numbers has
COMPLEX(real_num, i_num, [suffix]) A complex number from its parts
CONVERT(number, from_unit, to_unit) A measure in another unit
DEC2BIN(number, [places]) A decimal number as a binary one
DEC2HEX(number, [places]) A decimal number as a hexadecimal one
DEC2OCT(number, [places]) A decimal number as an octal one
DELTA(number1, [number2]) 1 when two numbers are equal
ERF(lower_limit, [upper_limit]) The error function
ERF.PRECISE(x) The error function
ERFC(x) What the error function lacks to 1
ERFC.PRECISE(x) What the error function lacks to 1
GESTEP(number, [step]) 1 when a number reaches a step
HEX2BIN(number, [places]) A hexadecimal number as a binary one
HEX2DEC(number) A hexadecimal number as a decimal one
HEX2OCT(number, [places]) A hexadecimal number as an octal one
IMABS(inumber) The absolute value of a complex number
IMAGINARY(inumber) Its imaginary part
IMARGUMENT(inumber) Its angle
IMCONJUGATE(inumber) The conjugate of a complex number
IMCOS(inumber) Its cosine
IMCOSH(inumber) Its hyperbolic cosine
IMCOT(inumber) Its cotangent
IMCSC(inumber) Its cosecant
IMCSCH(inumber) Its hyperbolic cosecant
IMDIV(inumber1, inumber2) The quotient of two complex numbers
IMEXP(inumber) e raised to a complex number
IMLN(inumber) Its natural logarithm
IMLOG10(inumber) Its logarithm to base 10
IMLOG2(inumber) Its logarithm to base 2
IMPOWER(inumber, number) A complex number raised to a power
IMPRODUCT(inumber1, [inumber2], …) The product of complex numbers
IMREAL(inumber) The real part of a complex number
IMSEC(inumber) Its secant
IMSECH(inumber) Its hyperbolic secant
IMSIN(inumber) Its sine
IMSINH(inumber) Its hyperbolic sine
IMSQRT(inumber) Its square root
IMSUB(inumber1, inumber2) The difference of two complex numbers
IMSUM(inumber1, [inumber2], …) The sum of complex numbers
IMTAN(inumber) Its tangent
OCT2BIN(number, [places]) An octal number as a binary one
OCT2DEC(number) An octal number as a decimal one
OCT2HEX(number, [places]) An octal number as a hexadecimal one`,
  database: `
DAVERAGE(database, field, criteria) The mean of the records that meet the criteria
DCOUNT(database, field, criteria) How many of them have a number
DCOUNTA(database, field, criteria) How many of them aren't empty
DGET(database, field, criteria) The one record that meets the criteria
DMAX(database, field, criteria) The largest number of the records that meet the criteria
DMIN(database, field, criteria) The smallest number of the records that meet the criteria
DPRODUCT(database, field, criteria) The product of the records that meet the criteria
DSTDEV(database, field, criteria) The standard deviation of a sample of them
DSTDEVP(database, field, criteria) The standard deviation of all of them
DSUM(database, field, criteria) The sum of the records that meet the criteria
DVAR(database, field, criteria) The variance of a sample of them
DVARP(database, field, criteria) The variance of all of them`,
} as const
