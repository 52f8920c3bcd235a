/** Words that are often typed wrong, each before the right one. */
const PAIRS =
  'absense absence,accomodate accommodate,acheive achieve,accross across,adn and,adress address,agressive aggressive,' +
  'aparent apparent,apparant apparent,appearence appearance,arguement argument,assasination assassination,' +
  'basicly basically,becuase because,begining beginning,beleive believe,belive believe,bizzare bizarre,buisness business,' +
  'calender calendar,catagory category,cemetary cemetery,changable changeable,cheif chief,collegue colleague,' +
  'comittee committee,commitee committee,completly completely,concious conscious,curiousity curiosity,definately definitely,' +
  'definatly definitely,develope develop,dilemna dilemma,dissapear disappear,dissapoint disappoint,ecstacy ecstasy,' +
  'embarass embarrass,enviroment environment,existance existence,expirience experience,familar familiar,finaly finally,' +
  'foriegn foreign,fourty forty,freind friend,futher further,glamourous glamorous,goverment government,gaurd guard,' +
  'happend happened,harrass harass,hieght height,heighth height,honourary honorary,humourous humorous,idiosyncracy idiosyncrasy,' +
  'immediatly immediately,independant independent,interupt interrupt,irresistable irresistible,knowlege knowledge,' +
  'langauge language,liason liaison,libary library,lisence license,maintainance maintenance,managment management,' +
  'millenium millennium,mispell misspell,neccessary necessary,necesary necessary,noticable noticeable,occassion occasion,' +
  'occured occurred,occurence occurrence,occuring occurring,offical official,oportunity opportunity,orignal original,' +
  'pavillion pavilion,peice piece,perfomance performance,persistant persistent,posession possession,potatos potatoes,' +
  'prefered preferred,presance presence,privelege privilege,probaly probably,proccess process,propoganda propaganda,' +
  'publically publicly,realy really,recieve receive,recomend recommend,refered referred,refering referring,' +
  'relevent relevant,religous religious,remeber remember,resistence resistance,responsable responsible,' +
  'seige siege,sence sense,seperate separate,seperately separately,similiar similar,sincerly sincerely,speach speech,' +
  'strenght strength,succesful successful,successfull successful,sucess success,suprise surprise,teh the,tendancy tendency,' +
  'therefor therefore,threshhold threshold,tommorow tomorrow,tommorrow tomorrow,tounge tongue,truely truly,' +
  'unforseen unforeseen,unfortunatly unfortunately,untill until,usefull useful,wierd weird,whereever wherever,' +
  'wich which,writting writing'

/**
 * Splits the list at commas and each pair at its one space, so absense absence becomes the key
 * absense with the value absence. This needs a comma at the end of every line of the list but the
 * last, no space after a comma, and single words on both sides. Keys must be in lower case,
 * because the spelling check lowers a word before it looks it up, and it looks up whole words
 * only: a plural needs a pair of its own. If a wrong word were listed twice, the later pair would
 * win.
 */
export const MISSPELLINGS: ReadonlyMap<string, string> = /* @__PURE__ */ new Map(
  PAIRS.split(',').map((pair) => pair.split(' ') as [string, string]),
)
