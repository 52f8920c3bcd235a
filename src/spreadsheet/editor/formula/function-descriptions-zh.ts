/** What the worksheet functions give, in Chinese: names that share a sentence, then the sentence. */
export const CHINESE_DESCRIPTIONS = `
ABS 数字的绝对值
ACOS 余弦值所对应的角度
ACOSH 反双曲余弦值
ACOT 余切值所对应的角度
ACOTH 反双曲余切值
AGGREGATE 对列表汇总，可忽略隐藏行和错误值
ARABIC 罗马数字所表示的数值
ASIN 正弦值所对应的角度
ASINH 反双曲正弦值
ATAN 正切值所对应的角度
ATAN2 从X轴到某点的角度
ATANH 反双曲正切值
BASE 将数字转换为指定进制的文本
CEILING 将数字向上舍入到指定倍数
CEILING.MATH 将数字向上舍入到整数或指定倍数
CEILING.PRECISE ECMA.CEILING ISO.CEILING 将数字向上舍入到指定倍数，不考虑正负号
COMBIN 从若干项中选取项目的组合数
COMBINA 允许重复选取时的组合数
COS 角度的余弦值
COSH 双曲余弦值
COT 角度的余切值
COTH 双曲余切值
CSC 角度的余割值
CSCH 双曲余割值
DECIMAL 将指定进制的文本转换为十进制数
DEGREES 将弧度转换为角度
EVEN 将数字向远离零的方向舍入到偶数
EXP e的指定次幂
FACT 数字的阶乘
FACTDOUBLE 数字的双阶乘
FLOOR 将数字向下舍入到指定倍数
FLOOR.MATH 将数字向下舍入到整数或指定倍数
FLOOR.PRECISE 将数字向下舍入到指定倍数，不考虑正负号
GCD 最大公约数
INT 将数字向下舍入到整数
LCM 最小公倍数
LN 自然对数
LOG 指定底数的对数，默认底数为10
LOG10 以10为底的对数
MDETERM 矩阵的行列式值
MINVERSE 逆矩阵
MMULT 两个矩阵的乘积
MOD 两数相除的余数
MROUND 将数字舍入到指定倍数
MULTINOMIAL 一组数字的多项式系数
MUNIT 指定大小的单位矩阵
ODD 将数字向远离零的方向舍入到奇数
PI 圆周率
POWER 数字的指定次幂
PRODUCT 所有数字的乘积
QUOTIENT 除法的整数部分
RADIANS 将角度转换为弧度
RAND 0到1之间的随机数
RANDARRAY 由随机数组成的数组
RANDBETWEEN 两个数之间的随机整数
ROMAN 将数字转换为罗马数字
ROUND 将数字四舍五入到指定位数
ROUNDDOWN 将数字向零的方向舍入
ROUNDUP 将数字向远离零的方向舍入
SEC 角度的正割值
SECH 双曲正割值
SEQUENCE 等差数字序列
SERIESSUM 幂级数之和
SIGN 数字的正负号，以1、0或-1表示
SIN 角度的正弦值
SINH 双曲正弦值
SQRT 平方根
SQRTPI 数字与圆周率之积的平方根
SUBTOTAL 列表的分类汇总，不含其他分类汇总
SUM 所有数字之和
SUMIF 满足条件的单元格之和
SUMIFS 满足所有条件的单元格之和
SUMPRODUCT 对应位置数字的乘积之和
SUMSQ 所有数字的平方和
SUMX2MY2 对应数字的平方差之和
SUMX2PY2 对应数字的平方和之和
SUMXMY2 对应数字之差的平方和
TAN 角度的正切值
TANH 双曲正切值
TRUNC 截去数字的多余位数
AND 是否所有条件都成立
BYCOL 对每一列应用函数的结果
BYROW 对每一行应用函数的结果
FALSE 逻辑值FALSE
IF 根据条件返回两个值之一
IFERROR 返回值；如果出错则返回另一个值
IFNA 返回值；如果为#N/A则返回另一个值
IFS 第一个成立的条件所对应的值
LAMBDA 自定义函数
LET 为计算步骤命名后得出结果
MAKEARRAY 由函数填充的数组
MAP 对每个值应用函数的结果
NOT 条件的相反值
OR 是否有任一条件成立
REDUCE 将所有值逐步累积为一个值
SCAN 逐步累积过程中的每个值
SWITCH 与表达式相等的第一个值所对应的结果
TRUE 逻辑值TRUE
XOR 成立的条件个数是否为奇数
ADDRESS 以文本表示的单元格地址
AREAS 引用中的区域个数
CHOOSE 按序号从多个值中选取一个
CHOOSECOLS 数组中的指定列
CHOOSEROWS 数组中的指定行
COLUMN 单元格的列号
COLUMNS 列数
DROP 去掉开头或末尾若干行和列后的数组
EXPAND 将数组扩展到指定大小
FILTER 满足条件的行或列
FORMULATEXT 以文本表示的单元格公式
GETPIVOTDATA 数据透视表中的值
HLOOKUP 在首行查找值，返回其下方指定行的值
HSTACK 将数组水平拼接
HYPERLINK 创建链接
INDEX 表格中指定位置的值
INDIRECT 文本所指定的单元格引用
LOOKUP 在已排序的行或列中查找值
MATCH 值在行或列中的位置
OFFSET 与指定引用相隔一定距离的单元格
ROW 单元格的行号
ROWS 行数
SORT 排序后的数组
SORTBY 按其他数组的值排序后的数组
TAKE 数组开头或末尾的若干行和列
TOCOL 将所有值排成一列
TOROW 将所有值排成一行
TRANSPOSE 行列互换
UNIQUE 去除重复后的行或列
VLOOKUP 在首列查找值，返回其右侧指定列的值
VSTACK 将数组垂直拼接
WRAPCOLS 将列表按指定长度排成多列
WRAPROWS 将列表按指定长度排成多行
XLOOKUP 查找值，返回另一区域中相同位置的值
XMATCH 值在行或列中的位置
ARRAYTOTEXT 将所有值合为一个文本
ASC 将全角字符转换为半角字符
BAHTTEXT 将数字转换为泰铢文本
CHAR 代码所对应的字符
CLEAN 删除文本中无法打印的字符
CODE 第一个字符的代码
CONCAT 连接文本和区域
CONCATENATE 连接文本
DBCS 将半角字符转换为全角字符
DOLLAR 将数字转换为货币文本
ENCODEURL 适用于网址的编码文本
EXACT 两个文本是否完全相同
FIND FINDB 文本在另一文本中的位置，区分大小写
FIXED 将数字转换为指定小数位数的文本
LEFT 文本开头的若干字符
LEFTB 文本开头的若干字节
LEN 字符个数
LENB 字节个数
LOWER 将文本转换为小写
MID 文本中间的若干字符
MIDB 文本中间的若干字节
NUMBERVALUE 文本所表示的数字，与区域设置无关
PHONETIC 文本的拼音字符
PROPER 将每个单词的首字母转换为大写
REPLACE 按位置替换文本中的若干字符
REPLACEB 按位置替换文本中的若干字节
REPT 将文本重复若干次
RIGHT 文本末尾的若干字符
RIGHTB 文本末尾的若干字节
SEARCH SEARCHB 文本在另一文本中的位置，不区分大小写，可用通配符
SUBSTITUTE 将文本中的旧文本替换为新文本
T 如果值为文本则返回该文本
TEXT 按数字格式将值转换为文本
TEXTAFTER 分隔符之后的文本
TEXTBEFORE 分隔符之前的文本
TEXTJOIN 用分隔符连接文本
TEXTSPLIT 按分隔符将文本拆分为行和列
TRIM 删除多余空格后的文本
UNICHAR Unicode编号所对应的字符
UNICODE 第一个字符的Unicode编号
UPPER 将文本转换为大写
VALUE 文本所表示的数字
VALUETOTEXT 将任意值转换为文本
DATE 由年、月、日组成的日期
DATEDIF 两个日期之间的整天数、整月数或整年数
DATEVALUE 文本所表示的日期
DAY 日期中的日
DAYS 两个日期之间的天数
DAYS360 按一年360天计算的两个日期之间的天数
EDATE 若干个月之前或之后的日期
EOMONTH 若干个月之前或之后的月末日期
HOUR 时间中的小时
ISOWEEKNUM 日期的ISO周数
MINUTE 时间中的分钟
MONTH 日期中的月份
NETWORKDAYS 两个日期之间的工作日天数
NETWORKDAYS.INTL 两个日期之间的工作日天数，可自定义周末
NOW 当前日期和时间
SECOND 时间中的秒
TIME 由时、分、秒组成的时间
TIMEVALUE 文本所表示的时间
TODAY 当前日期
WEEKDAY 以数字表示的星期几
WEEKNUM 日期在一年中的周数
WORKDAY 若干个工作日之前或之后的日期
WORKDAY.INTL 若干个工作日之前或之后的日期，可自定义周末
YEAR 日期中的年份
YEARFRAC 两个日期之间的天数占全年的比例
CELL 单元格的相关信息
ERROR.TYPE 错误类型的编号
INFO 当前环境的相关信息
ISBLANK 单元格是否为空
ISERR 值是否为除#N/A以外的错误
ISERROR 值是否为错误
ISEVEN 数字是否为偶数
ISFORMULA 单元格是否包含公式
ISLOGICAL 值是否为TRUE或FALSE
ISNA 值是否为#N/A
ISNONTEXT 值是否不是文本
ISNUMBER 值是否为数字
ISODD 数字是否为奇数
ISOMITTED 自定义函数的参数是否被省略
ISREF 值是否为引用
ISTEXT 值是否为文本
N 将值转换为数字
NA 错误值#N/A
SHEET 工作表的编号
SHEETS 工作表的个数
TYPE 以数字表示的值类型
ACCRINT 定期付息证券的应计利息
ACCRINTM 到期付息证券的应计利息
AMORDEGRC 按法国余额递减法计算的折旧
AMORLINC 按法国直线法计算的折旧
COUPDAYBS 从付息期开始到结算日的天数
COUPDAYS 结算日所在付息期的天数
COUPDAYSNC 从结算日到下一付息日的天数
COUPNCD 结算日之后的下一付息日
COUPNUM 到期前的付息次数
COUPPCD 结算日之前的上一付息日
CUMIPMT 两个期次之间累计支付的利息
CUMPRINC 两个期次之间累计偿还的本金
DB 按固定余额递减法计算的折旧
DDB 按双倍余额递减法计算的折旧
DISC 证券的贴现率
DOLLARDE 将分数形式的价格转换为小数
DOLLARFR 将小数形式的价格转换为分数
DURATION 定期付息证券的久期
EFFECT 有效年利率
FV 投资的未来值
FVSCHEDULE 按变动利率计算的未来值
INTRATE 一次性付息证券的利率
IPMT 某期付款中的利息部分
IRR 内部收益率
ISPMT 等额本金贷款某期的利息
MDURATION 修正久期
MIRR 考虑再投资的内部收益率
NOMINAL 名义年利率
NPER 付款期数
NPV 未来现金流的净现值
ODDFPRICE 首期不规则的证券价格
ODDFYIELD 首期不规则的证券收益率
ODDLPRICE 末期不规则的证券价格
ODDLYIELD 末期不规则的证券收益率
PDURATION 投资达到指定值所需的期数
PMT 贷款的每期付款额
PPMT 某期付款中的本金部分
PRICE 定期付息证券的价格
PRICEDISC 贴现证券的价格
PRICEMAT 到期付息证券的价格
PV 未来付款的现值
RATE 每期利率
RECEIVED 一次性付息证券到期收回的金额
RRI 投资增长所对应的利率
SLN 按直线法计算的折旧
SYD 按年数总和法计算的折旧
TBILLEQ 国库券的等效收益率
TBILLPRICE 国库券的价格
TBILLYIELD 国库券的收益率
VDB 按余额递减法计算的两个时点之间的折旧
XIRR 不定期现金流的内部收益率
XNPV 不定期现金流的净现值
YIELD 定期付息证券的收益率
YIELDDISC 贴现证券的年收益率
YIELDMAT 到期付息证券的年收益率
AVEDEV 与平均值的平均偏差
AVERAGE 所有数字的平均值
AVERAGEA 所有值的平均值，文本按0计算
AVERAGEIF 满足条件的单元格的平均值
AVERAGEIFS 满足所有条件的单元格的平均值
BETA.DIST Beta分布
BETADIST Beta累积分布
BETA.INV BETAINV Beta分布的反函数
BINOM.DIST BINOMDIST 二项分布
BINOM.DIST.RANGE 成功次数落在某一范围的概率
BINOM.INV CRITBINOM 累积二项分布不小于临界值的最小成功次数
CHIDIST CHISQ.DIST.RT 卡方分布的右尾概率
CHIINV CHISQ.INV.RT 卡方分布右尾概率的反函数
CHISQ.DIST 卡方分布
CHISQ.INV 卡方分布的反函数
CHISQ.TEST CHITEST 独立性检验
CONFIDENCE CONFIDENCE.NORM 总体平均值的置信区间
CONFIDENCE.T 小样本总体平均值的置信区间
CORREL PEARSON 两组数据的相关系数
COUNT 数字的个数
COUNTA 非空单元格的个数
COUNTBLANK 空单元格的个数
COUNTIF 满足条件的单元格个数
COUNTIFS 满足所有条件的单元格个数
COVAR COVARIANCE.P 总体协方差
COVARIANCE.S 样本协方差
DEVSQ 与平均值的偏差平方和
EXPON.DIST EXPONDIST 指数分布
F.DIST F分布
F.DIST.RT FDIST F分布的右尾概率
F.INV F分布的反函数
F.INV.RT FINV F分布右尾概率的反函数
F.TEST FTEST 检验两个方差是否相等
FISHER 费希尔变换
FISHERINV 费希尔变换的反函数
FORECAST FORECAST.LINEAR 根据已知点的回归直线预测值
FORECAST.ETS 按已知值的趋势和季节性预测值
FORECAST.ETS.CONFINT 预测值的置信区间
FORECAST.ETS.SEASONALITY 序列的季节长度
FORECAST.ETS.STAT 预测过程的统计值
FREQUENCY 落在各区间内的值的个数
GAMMA 伽马函数
GAMMA.DIST GAMMADIST 伽马分布
GAMMA.INV GAMMAINV 伽马分布的反函数
GAMMALN GAMMALN.PRECISE 伽马函数的自然对数
GAUSS 落在平均值与若干标准偏差之间的概率
GEOMEAN 几何平均值
GROWTH 根据已知点的指数曲线预测值
HARMEAN 调和平均值
HYPGEOM.DIST HYPGEOMDIST 超几何分布
INTERCEPT 回归直线与Y轴的交点
KURT 数据的峰值
LARGE 第k个最大值
LINEST 已知点的回归直线参数
LOGEST 已知点的指数曲线参数
LOGINV LOGNORM.INV 对数正态分布的反函数
LOGNORM.DIST 对数正态分布
LOGNORMDIST 对数正态累积分布
MAX 最大的数字
MAXA 最大值，文本按0计算
MAXIFS 满足所有条件的最大数字
MEDIAN 中位数
MIN 最小的数字
MINA 最小值，文本按0计算
MINIFS 满足所有条件的最小数字
MODE MODE.SNGL 出现次数最多的数字
MODE.MULT 所有出现次数最多的数字
NEGBINOM.DIST NEGBINOMDIST 负二项分布
NORM.DIST NORMDIST 正态分布
NORM.INV NORMINV 正态分布的反函数
NORM.S.DIST 标准正态分布
NORMSDIST 标准正态累积分布
NORM.S.INV NORMSINV 标准正态分布的反函数
PERCENTILE PERCENTILE.INC 第k个百分点的值
PERCENTILE.EXC 第k个百分点的值，不含两端
PERCENTRANK PERCENTRANK.INC 数字的百分比排位
PERCENTRANK.EXC 数字的百分比排位，不含两端
PERMUT 从若干项中选取项目的排列数
PERMUTATIONA 允许重复选取时的排列数
PHI 标准正态分布的密度
POISSON POISSON.DIST 泊松分布
PROB 值落在两个界限之间的概率
QUARTILE QUARTILE.INC 四分位数
QUARTILE.EXC 四分位数，不含两端
RANK RANK.EQ 数字在列表中的排位
RANK.AVG 数字在列表中的排位，相同数字取平均排位
RSQ 回归直线的判定系数
SKEW 样本的偏斜度
SKEW.P 总体的偏斜度
SLOPE 回归直线的斜率
SMALL 第k个最小值
STANDARDIZE 以标准偏差表示的与平均值的距离
STDEV STDEV.S 样本标准偏差
STDEV.P STDEVP 总体标准偏差
STDEVA 样本标准偏差，文本按0计算
STDEVPA 总体标准偏差，文本按0计算
STEYX 回归直线预测值的标准误差
T.DIST 学生t分布
T.DIST.2T TDIST 学生t分布的尾部概率
T.DIST.RT 学生t分布的右尾概率
T.INV 学生t分布的反函数
T.INV.2T TINV 学生t分布双尾概率的反函数
T.TEST TTEST 检验两个平均值是否相等
TREND 已知点回归直线上的值
TRIMMEAN 去掉两端数据后的平均值
VAR VAR.S 样本方差
VAR.P VARP 总体方差
VARA 样本方差，文本按0计算
VARPA 总体方差，文本按0计算
WEIBULL WEIBULL.DIST 韦伯分布
Z.TEST ZTEST 平均值的z检验
BESSELI 修正的贝塞尔函数In
BESSELJ 贝塞尔函数Jn
BESSELK 修正的贝塞尔函数Kn
BESSELY 贝塞尔函数Yn
BIN2DEC 将二进制数转换为十进制数
BIN2HEX 将二进制数转换为十六进制数
BIN2OCT 将二进制数转换为八进制数
BITAND 两个数按位“与”
BITLSHIFT 将数字的各位左移
BITOR 两个数按位“或”
BITRSHIFT 将数字的各位右移
BITXOR 两个数按位“异或”
COMPLEX 由实部和虚部组成的复数
CONVERT 将度量值转换为另一单位
DEC2BIN 将十进制数转换为二进制数
DEC2HEX 将十进制数转换为十六进制数
DEC2OCT 将十进制数转换为八进制数
DELTA 两个数相等时为1
ERF ERF.PRECISE 误差函数
ERFC ERFC.PRECISE 互补误差函数
GESTEP 数字达到阈值时为1
HEX2BIN 将十六进制数转换为二进制数
HEX2DEC 将十六进制数转换为十进制数
HEX2OCT 将十六进制数转换为八进制数
IMABS 复数的绝对值
IMAGINARY 复数的虚部
IMARGUMENT 复数的辐角
IMCONJUGATE 共轭复数
IMCOS 复数的余弦值
IMCOSH 复数的双曲余弦值
IMCOT 复数的余切值
IMCSC 复数的余割值
IMCSCH 复数的双曲余割值
IMDIV 两个复数的商
IMEXP e的复数次幂
IMLN 复数的自然对数
IMLOG10 复数以10为底的对数
IMLOG2 复数以2为底的对数
IMPOWER 复数的指定次幂
IMPRODUCT 复数的乘积
IMREAL 复数的实部
IMSEC 复数的正割值
IMSECH 复数的双曲正割值
IMSIN 复数的正弦值
IMSINH 复数的双曲正弦值
IMSQRT 复数的平方根
IMSUB 两个复数的差
IMSUM 复数的和
IMTAN 复数的正切值
OCT2BIN 将八进制数转换为二进制数
OCT2DEC 将八进制数转换为十进制数
OCT2HEX 将八进制数转换为十六进制数
DAVERAGE 满足条件的记录的平均值
DCOUNT 满足条件且包含数字的记录个数
DCOUNTA 满足条件且非空的记录个数
DGET 满足条件的唯一记录
DMAX 满足条件的记录中的最大数字
DMIN 满足条件的记录中的最小数字
DPRODUCT 满足条件的记录的乘积
DSTDEV 满足条件的记录的样本标准偏差
DSTDEVP 满足条件的记录的总体标准偏差
DSUM 满足条件的记录之和
DVAR 满足条件的记录的样本方差
DVARP 满足条件的记录的总体方差
`
